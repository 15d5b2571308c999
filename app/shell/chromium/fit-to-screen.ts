import type { Rectangle } from '../window';

type Size = Pick<Rectangle, 'width' | 'height'>;

/** How much of a window's upper edge must be visible, so that the user can drag the window. */
const MINIMUM_VISIBLE = { width: 120, height: 32 };

const clamp = (value: number, least: number, most: number) =>
  Math.max(least, Math.min(value, most));

/**
 * Returns the bounds for a window whose previous screen may be smaller now, or disconnected. A new window is moved
 * completely into view. Other windows may stay partly outside, because the user may have put them there.
 */
export function fitToScreen(
  windowBounds: Rectangle,
  screen: Rectangle,
  minimumSize: Size,
  isNewWindow = false,
): Rectangle {
  const { x, y } = windowBounds;
  const screenRight = screen.x + screen.width;
  const screenBottom = screen.y + screen.height;

  const visibleWidth = Math.min(x + windowBounds.width, screenRight) - Math.max(x, screen.x);
  const isTopVisible = y >= screen.y && y + MINIMUM_VISIBLE.height <= screenBottom;
  const isReachable = isTopVisible && visibleWidth >= MINIMUM_VISIBLE.width;
  const width = Math.max(minimumSize.width, Math.min(windowBounds.width, screen.width));
  const isTooWide = width < windowBounds.width;
  const isTooHigh = Math.max(minimumSize.height, screen.height) < windowBounds.height;
  if (isReachable && !isTooWide && !isTooHigh && !isNewWindow) return windowBounds;

  // If the window's upper edge is on the screen, keep it in place and shorten the window at the bottom. Otherwise, move
  // the window onto the screen, where it can use the full height.
  const availableHeight = isReachable ? screenBottom - y : screen.height;
  const height = Math.max(minimumSize.height, Math.min(windowBounds.height, availableHeight));
  return {
    x: clamp(x, screen.x, Math.max(screen.x, screenRight - width)),
    y: clamp(y, screen.y, Math.max(screen.y, screenBottom - height)),
    width,
    height,
  };
}
