import {
  BROWSER_ANNOTATION_LIMITS,
  type BrowserAnnotationRect,
  type BrowserAnnotationViewport,
} from './annotations';

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

/** Returns the part of the rectangle that lies in the viewport, or null if no part does. */
export function clipRectToViewport(
  { x, y, width, height }: BrowserAnnotationRect,
  viewport: BrowserAnnotationViewport,
): BrowserAnnotationRect | null {
  const left = clamp(x, 0, viewport.width);
  const top = clamp(y, 0, viewport.height);
  const right = clamp(x + width, 0, viewport.width);
  const bottom = clamp(y + height, 0, viewport.height);
  if (right <= left || bottom <= top) return null;
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** Returns the area that an annotation's screenshot shows: the annotated rectangle and a margin around it. */
export function paddedRectToViewport(
  { x, y, width, height }: BrowserAnnotationRect,
  viewport: BrowserAnnotationViewport,
): BrowserAnnotationRect | null {
  const padding = BROWSER_ANNOTATION_LIMITS.capturePadding;
  const padded = {
    x: x - padding,
    y: y - padding,
    width: width + 2 * padding,
    height: height + 2 * padding,
  };
  return clipRectToViewport(padded, viewport);
}
