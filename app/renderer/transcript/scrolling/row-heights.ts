import { measureElement, type Virtualizer } from '@tanstack/react-virtual';

export type RowVirtualizer = Virtualizer<HTMLElement, HTMLElement, string>;

export const ESTIMATED_HEIGHT = 160;

/** Whether a row on this side was on the page before, past those that come with it. */
function hasKnownRow(
  row: HTMLElement,
  side: 'previousElementSibling' | 'nextElementSibling',
  known: WeakSet<HTMLElement>,
): boolean {
  const next = row[side];
  if (!(next instanceof HTMLElement)) return false;
  // Far from the others stands one that is kept for the focus.
  const isBeside = Math.abs(Number(next.dataset.index) - Number(row.dataset.index)) === 1;
  return isBeside && (known.has(next) || hasKnownRow(next, side, known));
}

/** Measures rows, and tells whether the transcript has to move with a height that has changed. */
export function createRowHeights() {
  const measured = new WeakSet<HTMLElement>();
  let isFirstMeasure = false;
  /** It has come onto the page above those that were there. */
  let isAbove = false;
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
      isAbove =
        isFirstMeasure &&
        hasKnownRow(row, 'nextElementSibling', measured) &&
        !hasKnownRow(row, 'previousElementSibling', measured);
      // Only then: those that come with it are measured in the same task.
      if (entry && isFirstMeasure) queueMicrotask(() => measured.add(row));
      return measureElement(row, entry, virtualizer);
    },
    /**
     * By itself the virtualizer lets go of the reader's line while one scrolls up. A row that has
     * just come onto the page above others keeps its lower end in place, since one comes from
     * there; later on it grows at its lower end, below the line.
     */
    movesTranscript(
      { start, end }: { start: number; end: number },
      _delta: number,
      { scrollOffset }: RowVirtualizer,
    ): boolean {
      const top = scrollOffset ?? 0;
      // Whoever is at the beginning stays there.
      if (isAbove && top > 0) return true;
      return (isFirstMeasure ? start : end - 1) < top;
    },
  };
}
