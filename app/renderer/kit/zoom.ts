/** The size of an element or its content, in pixels. */
export interface Size {
  width: number;
  height: number;
}

const LINE_HEIGHT = 16;
const PAGE_HEIGHT = 800;

export const createClamp = (minimum: number, maximum: number) => (value: number) =>
  Math.min(maximum, Math.max(minimum, value));

export function zoomFromWheel(
  current: number,
  { deltaY, deltaMode }: Pick<WheelEvent, 'deltaY' | 'deltaMode'>,
  pageHeight: number,
  clamp: (zoom: number) => number,
): number {
  if (!Number.isFinite(current) || !Number.isFinite(deltaY)) return 1;
  const unit = [1, LINE_HEIGHT, pageHeight > 0 ? pageHeight : PAGE_HEIGHT][deltaMode] ?? 1;
  return clamp(current * Math.exp((-deltaY * unit) / 100));
}

/**
 * Returns the zoom at which the content fits into the viewport. It is at most 1, so that small content isn't enlarged.
 */
export function fitZoom(viewport: HTMLElement, natural: Size): number {
  const style = getComputedStyle(viewport);
  const spacing = (...sides: string[]) =>
    sides.reduce((sum, side) => sum + (Number.parseFloat(side) || 0), 0);
  const width = viewport.clientWidth - spacing(style.paddingLeft, style.paddingRight);
  const height = viewport.clientHeight - spacing(style.paddingTop, style.paddingBottom);
  if (width <= 0 || height <= 0 || natural.width <= 0 || natural.height <= 0) return 1;
  return Math.min(1, width / natural.width, height / natural.height);
}

/** A point of the content that should stay at the same place on the screen while the user zooms. */
export interface ZoomAnchor {
  /**
   * The position of the point that stays in place while zooming, in pixels from the top left corner of the viewport.
   */
  origin: { x: number; y: number };
  /** The point's position in the content, as fractions of its width and height. */
  fractionOfContent: { x: number; y: number };
}

/**
 * Returns the point in the content that must stay in place while zooming: the one under the mouse, or the center of the
 * viewport.
 */
export function getZoomAnchor(
  viewport: HTMLElement,
  point?: Pick<MouseEvent, 'clientX' | 'clientY'>,
): ZoomAnchor {
  const { left, top } = viewport.getBoundingClientRect();
  const origin = point
    ? { x: point.clientX - left, y: point.clientY - top }
    : { x: viewport.clientWidth / 2, y: viewport.clientHeight / 2 };
  const { scrollLeft, scrollTop, scrollWidth, scrollHeight } = viewport;
  return {
    origin,
    fractionOfContent: {
      x: (scrollLeft + origin.x) / Math.max(1, scrollWidth || viewport.clientWidth),
      y: (scrollTop + origin.y) / Math.max(1, scrollHeight || viewport.clientHeight),
    },
  };
}

/** Scrolls so that the anchor is back at its position. Must be called after the content has its new size. */
export function scrollToZoomAnchor(
  viewport: HTMLElement,
  { origin, fractionOfContent }: ZoomAnchor,
): void {
  viewport.scrollLeft = Math.max(0, fractionOfContent.x * viewport.scrollWidth - origin.x);
  viewport.scrollTop = Math.max(0, fractionOfContent.y * viewport.scrollHeight - origin.y);
}
