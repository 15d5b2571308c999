import type { ChatViewport } from './chat-viewport';
import { unfoldedDistance } from './scroll-rules';
import { sightOf } from './sight-of';

/** Time for all of it to unfold, but not for an answer that grows to be taken for it. */
const UNFOLDING_MS = 600;

/** How much of a row stands above and below one of its lines. */
function heightsAround(line: Element, row: Element) {
  const inner = line.getBoundingClientRect();
  const outer = row.getBoundingClientRect();
  return {
    above: Math.round(inner.top - outer.top),
    below: Math.round(outer.bottom - inner.bottom),
  };
}

/**
 * Brings into sight what a line is about to unfold, as far as the line can stay in sight. To be
 * called before it does; returns what ends it early.
 */
export function revealUnfolding(
  scroller: HTMLElement,
  line: Element,
  { drawing }: Pick<ChatViewport, 'drawing'>,
  scrollBy: (distance: number) => void,
): () => void {
  const row = line.closest('[data-row-key]');
  if (!row) return () => {};
  const folded = heightsAround(line, row);
  const stop = drawing.subscribe(() => {
    if (!line.isConnected) return;
    const { above, below } = heightsAround(line, row);
    const distance = unfoldedDistance(sightOf(scroller), line.getBoundingClientRect(), {
      above: above - folded.above,
      below: below - folded.below,
    });
    if (distance > 0) scrollBy(distance);
  });
  const timer = setTimeout(stop, UNFOLDING_MS);
  return () => {
    clearTimeout(timer);
    stop();
  };
}
