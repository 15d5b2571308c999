import type { ChatViewport } from './chat-viewport';
import { getScrollDistanceToExpandedContent } from './scroll-rules';
import { getVisibleExtent } from './visible-extent';

const OPENING_MS = 600;

/** Returns the heights of the parts of a row that are above and below one of its lines. */
function heightsAround(line: Element, row: Element) {
  const inner = line.getBoundingClientRect();
  const outer = row.getBoundingClientRect();
  return {
    above: Math.round(inner.top - outer.top),
    below: Math.round(outer.bottom - inner.bottom),
  };
}

/**
 * Scrolls to the content that a click on a line expands, but keeps the line itself visible. Call this function before
 * the content expands. Returns a function that stops the scrolling.
 */
export function keepExpandingContentInView(
  scroller: HTMLElement,
  clickedLine: Element,
  { rowRenderCount }: Pick<ChatViewport, 'rowRenderCount'>,
  scrollBy: (distance: number) => void,
): () => void {
  const row = clickedLine.closest('[data-row-key]');
  if (!row) return () => {};
  const heightsBefore = heightsAround(clickedLine, row);
  const stop = rowRenderCount.subscribe(() => {
    if (!clickedLine.isConnected) return;
    const heights = heightsAround(clickedLine, row);
    const openedContent = {
      above: heights.above - heightsBefore.above,
      below: heights.below - heightsBefore.below,
    };
    const distance = getScrollDistanceToExpandedContent(
      getVisibleExtent(scroller),
      clickedLine.getBoundingClientRect(),
      openedContent,
    );
    if (distance > 0) scrollBy(distance);
  });
  const timer = setTimeout(stop, OPENING_MS);
  return () => {
    clearTimeout(timer);
    stop();
  };
}
