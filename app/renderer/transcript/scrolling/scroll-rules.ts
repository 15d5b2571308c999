import type { ChatScrollState } from './chat-scroll-state';

export interface ScrollMetrics {
  scrollTop: number;
  scrollHeight: number;
  clientHeight: number;
}

/** Nearer to the end than this, one is at it. */
export const END_TOLERANCE = 4;
const LATEST_BUTTON_DISTANCE = 24;
const LONG_TRANSCRIPT = 1.2;
const NEAR_TOP = 200;
const SIGHT_MARGIN = 24;

export const distanceFromEnd = ({ scrollHeight, clientHeight, scrollTop }: ScrollMetrics) =>
  scrollHeight - clientHeight - scrollTop;

export const isAtEnd = (metrics: ScrollMetrics) => distanceFromEnd(metrics) <= END_TOLERANCE;

export const isNearTop = ({ scrollTop }: ScrollMetrics) => scrollTop < NEAR_TOP;

/** Nothing can be scrolled, though the transcript is on screen. */
export const isShort = ({ scrollHeight, clientHeight }: ScrollMetrics) =>
  clientHeight > 0 && scrollHeight - clientHeight <= 1;

/** The height at which one reads: the row there is the current one. */
export const readingLineOffset = (clientHeight: number) =>
  Math.min(180, Math.max(72, 0.2 * clientHeight));

export function scrollStateOf(
  metrics: ScrollMetrics,
  isFollowing: boolean,
  activeSectionId: string | null,
): ChatScrollState {
  return {
    activeSectionId,
    showLatestButton: !isFollowing && distanceFromEnd(metrics) > LATEST_BUTTON_DISTANCE,
    isLong: metrics.scrollHeight > LONG_TRANSCRIPT * metrics.clientHeight,
  };
}

export interface Extent {
  top: number;
  bottom: number;
}

/** Not too near the edges. */
function wellInSight({ top, bottom }: Extent): Extent {
  const margin = Math.min(SIGHT_MARGIN, (bottom - top) / 4);
  return { top: top + margin, bottom: bottom - margin };
}

/** How far to scroll for a found text to be in sight. */
export function revealDistance(view: Extent, target: Extent): number {
  const { top, bottom } = wellInSight(view);
  if (target.top < top) return target.top - top;
  return target.bottom > bottom ? target.bottom - bottom : 0;
}

/**
 * How far to scroll for what a line has unfolded to be in sight, by how much higher it has become
 * above and below the line. It is never read from its end.
 */
export function unfoldedDistance(
  view: Extent,
  line: Extent,
  { above, below }: { above: number; below: number },
): number {
  if (above <= 0 && below <= 0) return 0;
  const { top, bottom } = wellInSight(view);
  const begins = line.top - Math.max(0, above);
  const ends = line.bottom + Math.max(0, below);
  // A long text above its line is read on where it was cut.
  if (above > 0 && ends - begins > bottom - top) return 0;
  return Math.max(0, Math.min(ends - bottom, begins - top));
}
