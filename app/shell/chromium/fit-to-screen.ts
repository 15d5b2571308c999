import type { Rectangle } from '../window';

type Size = Pick<Rectangle, 'width' | 'height'>;

/** How much of a window's upper edge must be seen, so that one can take hold of it. */
const GRIP = { width: 120, height: 32 };

const within = (value: number, least: number, most: number) =>
  Math.max(least, Math.min(value, most));

/**
 * Where a window goes that was on a screen which may be gone or smaller now. A new one is all in sight,
 * while its user may have left another one at the edge.
 */
export function fitToScreen(
  window: Rectangle,
  screen: Rectangle,
  minimum: Size,
  isNew = false,
): Rectangle {
  const { x, y } = window;
  const seen = Math.min(x + window.width, screen.x + screen.width) - Math.max(x, screen.x);
  const isInReach =
    seen >= GRIP.width && y >= screen.y && y + GRIP.height <= screen.y + screen.height;
  const width = Math.max(minimum.width, Math.min(window.width, screen.width));
  const isTooLarge =
    width < window.width || Math.max(minimum.height, screen.height) < window.height;
  if (isInReach && !isTooLarge && !isNew) return window;
  // The desktop may have drawn a title bar above it, of which the browser knows nothing: moved up without
  // need, the window would hide it.
  const room = isInReach ? screen.y + screen.height - y : screen.height;
  const height = Math.max(minimum.height, Math.min(window.height, room));
  return {
    x: within(x, screen.x, Math.max(screen.x, screen.x + screen.width - width)),
    y: within(y, screen.y, Math.max(screen.y, screen.y + screen.height - height)),
    width,
    height,
  };
}
