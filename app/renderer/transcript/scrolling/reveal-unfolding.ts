import type { ChatViewport } from './chat-viewport';
import { unfoldedDistance } from './scroll-rules';
import { sightOf } from './sight-of';

/** Time for all of it to unfold, but not for an answer that grows to be taken for it. */
const UNFOLDING_MS = 600;

/**
 * Brings into sight what a line is about to unfold below itself, as far as the line can stay in
 * sight. To be called before it does; returns what ends it early.
 */
export function revealUnfolding(
  scroller: HTMLElement,
  line: Element,
  { drawing }: Pick<ChatViewport, 'drawing'>,
  scrollBy: (distance: number) => void,
): () => void {
  const row = line.closest('[data-row-key]');
  const heightBelow = () =>
    row ? row.getBoundingClientRect().bottom - line.getBoundingClientRect().bottom : 0;
  const folded = heightBelow();
  const stop = drawing.subscribe(() => {
    const unfolded = heightBelow() - folded;
    if (unfolded <= 0 || !line.isConnected) return;
    const { top, bottom } = line.getBoundingClientRect();
    const distance = unfoldedDistance(sightOf(scroller), { top, bottom: bottom + unfolded });
    if (distance > 0) scrollBy(distance);
  });
  const timer = setTimeout(stop, UNFOLDING_MS);
  return () => {
    clearTimeout(timer);
    stop();
  };
}
