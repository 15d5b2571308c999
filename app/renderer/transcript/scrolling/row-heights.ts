import { measureElement, type Virtualizer } from '@tanstack/react-virtual';

export type RowVirtualizer = Virtualizer<HTMLElement, HTMLElement, string>;

export const ESTIMATED_HEIGHT = 160;

/** Measures rows, and tells whether the transcript has to move with a height that has changed. */
export function createRowHeights() {
  const measured = new WeakSet<HTMLElement>();
  let isFirstMeasure = false;
  return {
    measure(
      row: HTMLElement,
      entry: ResizeObserverEntry | undefined,
      virtualizer: RowVirtualizer,
    ): number {
      // A hidden row has no height, but will have one again.
      if (virtualizer.scrollElement?.clientHeight === 0) {
        return virtualizer.measurementsCache[Number(row.dataset.index)]?.size ?? ESTIMATED_HEIGHT;
      }
      isFirstMeasure = !measured.has(row);
      if (entry) measured.add(row);
      return measureElement(row, entry, virtualizer);
    },
    /**
     * By itself the virtualizer lets go of the reader's line while one scrolls up. A row that has
     * just come onto the page keeps its lower end in place, since one comes from there; later on
     * it grows at its lower end, below the line.
     */
    movesTranscript(
      { start, end }: { start: number; end: number },
      _delta: number,
      { scrollOffset }: RowVirtualizer,
    ): boolean {
      return (isFirstMeasure ? start : end - 1) < (scrollOffset ?? 0);
    },
  };
}
