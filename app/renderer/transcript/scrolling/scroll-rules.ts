import type { ChatScrollState } from './chat-scroll-state';

export interface ScrollMetrics {
  scrollTop: number;
  scrollHeight: number;
  clientHeight: number;
}

/** The distance from the end, in pixels, up to which the transcript counts as being at its end. */
export const END_TOLERANCE = 4;
const LATEST_BUTTON_DISTANCE = 24;
const MIN_LONG_RATIO = 1.2;
const NEAR_TOP = 200;
const VIEW_MARGIN = 24;
/** The height of the area above the controls in which the button that scrolls to the end covers the text, in pixels. */
const LATEST_BUTTON_AREA = 48;

export const getDistanceFromEnd = ({ scrollHeight, clientHeight, scrollTop }: ScrollMetrics) =>
  scrollHeight - clientHeight - scrollTop;

export const isAtEnd = (metrics: ScrollMetrics) => getDistanceFromEnd(metrics) <= END_TOLERANCE;

export const isNearTop = ({ scrollTop }: ScrollMetrics) => scrollTop < NEAR_TOP;

/** Returns whether a visible transcript is too short to scroll. */
export const isTooShortToScroll = ({ scrollHeight, clientHeight }: ScrollMetrics) =>
  clientHeight > 0 && scrollHeight - clientHeight <= 1;

/**
 * We assume that the user reads at a fixed line in the view, and the row there is the active one. Returns the line's
 * distance from the top.
 */
export const readingLineOffset = (clientHeight: number) =>
  Math.min(180, Math.max(72, 0.2 * clientHeight));

export function getScrollState(
  metrics: ScrollMetrics,
  isAutoScrolling: boolean,
  activeSectionId: string | null,
): ChatScrollState {
  return {
    activeSectionId,
    showLatestButton: !isAutoScrolling && getDistanceFromEnd(metrics) > LATEST_BUTTON_DISTANCE,
    isLong: metrics.scrollHeight > MIN_LONG_RATIO * metrics.clientHeight,
  };
}

export interface Extent {
  top: number;
  bottom: number;
}

function removeMargin({ top, bottom }: Extent): Extent {
  const margin = Math.min(VIEW_MARGIN, (bottom - top) / 4);
  return { top: top + margin, bottom: bottom - margin };
}

/** Returns how far to scroll to make a search match visible, above the button that scrolls to the end. */
export function getScrollDistanceToMatch(view: Extent, target: Extent): number {
  const { top } = removeMargin(view);
  const { bottom } = removeMargin({ ...view, bottom: view.bottom - LATEST_BUTTON_AREA });
  if (target.top < top) return target.top - top;
  return target.bottom > bottom ? target.bottom - bottom : 0;
}

export function getScrollDistanceToExpandedContent(
  visibleArea: Extent,
  clickedLine: Extent,
  { above, below }: { above: number; below: number },
): number {
  if (above <= 0 && below <= 0) return 0;
  const { top, bottom } = removeMargin(visibleArea);
  const contentTop = clickedLine.top - Math.max(0, above);
  const contentBottom = clickedLine.bottom + Math.max(0, below);
  if (above > 0 && contentBottom - contentTop > bottom - top) return 0;
  return Math.max(0, Math.min(contentBottom - bottom, contentTop - top));
}
