import { measureElement, type Virtualizer } from '@tanstack/react-virtual';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';

export type RowVirtualizer = Virtualizer<HTMLElement, HTMLElement, string>;

/** Edges, time and buttons of a row. */
const HEIGHT_AROUND_WORDS = 60;
const CHARACTERS_PER_PIXEL = 3;
/** Long prompts show only their beginning. */
const HIGHEST_PROMPT = 290;

/** Before a row is measured. Where rows are thought too low, more of them are drawn than fit in sight. */
export function guessHeight(row: TranscriptRow): number {
  const words = (row.type === 'ai' && row.answerText?.text) || row.content;
  const height = HEIGHT_AROUND_WORDS + Math.round(words.length / CHARACTERS_PER_PIXEL);
  return row.type === 'user' ? Math.min(height, HIGHEST_PROMPT) : height;
}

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
      // Only then: those that come with it are measured in the same task.
      if (entry && isFirstMeasure) {
        queueMicrotask(() => {
          measured.add(row);
          isFirstMeasure = false;
          isAbove = false;
        });
      }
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
