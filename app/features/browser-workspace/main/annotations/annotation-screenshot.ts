import type { GuestContents, ShellImage } from '../../../../shell';
import { paddedRectToViewport } from '../../contract/annotation-rects';
import {
  type BrowserAnnotationRect,
  type BrowserAnnotationResult,
  type BrowserAnnotationViewport,
  BROWSER_ANNOTATION_LIMITS as LIMITS,
} from '../../contract/annotations';
import { scaleImageToFit } from '../fit-image';

type AnnotationScreenshot = Pick<BrowserAnnotationResult, 'screenshot' | 'warning'>;

/** Converts a rectangle of the page to whole pixels of its screenshot. */
function toPixels(
  { x, y, width, height }: BrowserAnnotationRect,
  viewport: BrowserAnnotationViewport,
  image: BrowserAnnotationViewport,
): BrowserAnnotationRect {
  const horizontalScale = image.width / viewport.width;
  const verticalScale = image.height / viewport.height;
  const left = Math.floor(x * horizontalScale);
  const top = Math.floor(y * verticalScale);
  return {
    x: left,
    y: top,
    width: Math.min(image.width, Math.ceil((x + width) * horizontalScale)) - left,
    height: Math.min(image.height, Math.ceil((y + height) * verticalScale)) - top,
  };
}

/** Encodes a screenshot as a PNG, or as a JPEG of lower and lower quality if it would be too large otherwise. */
async function encodeWithinSizeLimit(image: ShellImage): Promise<AnnotationScreenshot> {
  const encodings = [
    { type: 'png', encode: () => image.toPng() },
    ...LIMITS.jpegQualities.map((quality) => ({
      type: 'jpeg',
      encode: () => image.toJpeg(quality),
    })),
  ];
  for (const { type, encode } of encodings) {
    const bytes = await encode();
    if (bytes.length > LIMITS.maxImageBytes) continue;
    return { screenshot: `data:image/${type};base64,${Buffer.from(bytes).toString('base64')}` };
  }
  return { warning: 'image_too_large' };
}

/**
 * Takes a screenshot of an annotated area and its surroundings. Never throws an error: `warning` contains the reason
 * if there is no screenshot.
 */
export async function captureAnnotationScreenshot(
  guestPage: GuestContents,
  rect: BrowserAnnotationRect,
  viewport: BrowserAnnotationViewport,
): Promise<AnnotationScreenshot> {
  const area = paddedRectToViewport(rect, viewport);
  if (!area || area.width * area.height > LIMITS.maxCaptureArea) {
    return { warning: 'image_too_large' };
  }
  try {
    const page = await guestPage.capture();
    const pixels = toPixels(area, viewport, page.size());
    if (page.isEmpty() || !(pixels.width > 0 && pixels.height > 0)) {
      return { warning: 'capture_failed' };
    }
    const maxSize = { width: LIMITS.maxOutputDimension, height: LIMITS.maxOutputDimension };
    return await encodeWithinSizeLimit(await scaleImageToFit(await page.crop(pixels), maxSize));
  } catch {
    return { warning: 'capture_failed' };
  }
}
