import { measureElement, type Virtualizer } from '@tanstack/react-virtual';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';

export type RowVirtualizer = Virtualizer<HTMLElement, HTMLElement, string>;

/** The total height of a row's margins, timestamp and buttons. */
const HEIGHT_WITHOUT_TEXT = 60;
const CHARACTERS_PER_PIXEL = 3;
/** The height of a collapsed prompt. Long prompts are collapsed at first. */
const MAX_PROMPT_HEIGHT = 290;

/**
 * Estimates the height of a row that wasn't measured yet. If the estimate is too low, more rows are rendered than
 * necessary.
 */
export function estimateRowHeight(row: TranscriptRow): number {
  const text = (row.type === 'ai' && row.answerText?.text) || row.content;
  const height = HEIGHT_WITHOUT_TEXT + Math.round(text.length / CHARACTERS_PER_PIXEL);
  return row.type === 'user' ? Math.min(height, MAX_PROMPT_HEIGHT) : height;
}

function hasKnownRow(
  row: HTMLElement,
  side: 'previousElementSibling' | 'nextElementSibling',
  knownRows: WeakSet<HTMLElement>,
): boolean {
  const neighbor = row[side];
  if (!(neighbor instanceof HTMLElement)) return false;
  // Whether the neighbor in the DOM is also the neighbor in the transcript. If not, it is a distant row that is only
  // rendered because it has the focus.
  const isBeside = Math.abs(Number(neighbor.dataset.index) - Number(row.dataset.index)) === 1;
  return isBeside && (knownRows.has(neighbor) || hasKnownRow(neighbor, side, knownRows));
}

/** Measures rows, and decides whether the transcript has to scroll when a row's height changes. */
export function createMessageHeightTracker() {
  const measured = new WeakSet<HTMLElement>();
  let isFirstMeasure = false;
  /** Whether the row that is being measured was added above rows that were already on the page. */
  let isAbove = false;
  return {
    measure(
      row: HTMLElement,
      entry: ResizeObserverEntry | undefined,
      virtualizer: RowVirtualizer,
    ): number {
      // Hidden rows have no height, so the last known or estimated height is used.
      if (virtualizer.scrollElement?.clientHeight === 0) {
        const index = Number(row.dataset.index);
        return (
          virtualizer.measurementsCache[index]?.size ?? virtualizer.options.estimateSize(index)
        );
      }
      isFirstMeasure = !measured.has(row);
      isAbove =
        isFirstMeasure &&
        hasKnownRow(row, 'nextElementSibling', measured) &&
        !hasKnownRow(row, 'previousElementSibling', measured);
      if (entry && isFirstMeasure) {
        queueMicrotask(() => {
          measured.add(row);
          isFirstMeasure = false;
          isAbove = false;
        });
      }
      return measureElement(row, entry, virtualizer);
    },
    movesTranscript(
      { start, end }: { start: number; end: number },
      _delta: number,
      { scrollOffset }: RowVirtualizer,
    ): boolean {
      const top = scrollOffset ?? 0;
      // Adjust the scroll position for a row added above the visible ones, except at the top of the transcript.
      if (isAbove && top > 0) return true;
      return (isFirstMeasure ? start : end - 1) < top;
    },
  };
}
