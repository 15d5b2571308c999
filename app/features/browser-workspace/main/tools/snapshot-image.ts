import type { GuestContents } from '../../../../shell';
import { scaleImageToFit } from '../fit-image';
import { type ActionTimeLimit, pageInspectionWithTimeout } from './action-time';

const MAX_SIZE = { width: 1280, height: 2160 };
const MAX_BYTES = 1_500_000;
const MIN_WIDTH = 320;
const CAPTURE_MS = 1000;
const MIN_RETRY_MS = 100;

export interface SnapshotImage {
  png: Uint8Array;
  width: number;
  height: number;
}

async function captureOnce(guest: GuestContents, timeoutMs: number, signal: AbortSignal) {
  const image = await pageInspectionWithTimeout(guest.capture(), timeoutMs, signal);
  if (image.isEmpty()) throw new Error('Browser returned an empty image.');
  return image;
}

/**
 * Takes a screenshot of the visible part of a page, and reduces it to the size limit of a tool result. Throws an
 * error with the reason if that fails.
 */
export async function captureSnapshotImage(
  guest: GuestContents,
  timeLimit: ActionTimeLimit,
  signal: AbortSignal,
  isSamePage: () => boolean,
): Promise<SnapshotImage> {
  const firstMs = Math.min(CAPTURE_MS, timeLimit.leftMs);
  let image = await captureOnce(guest, firstMs, signal).catch(async (error) => {
    if (signal.aborted || !isSamePage() || timeLimit.leftMs < MIN_RETRY_MS) throw error;
    await timeLimit.pause(signal);
    // Tries again without the short time limit, because large pages are drawn slowly without a graphics card.
    return captureOnce(guest, timeLimit.leftMs, signal);
  });
  if (!isSamePage()) throw new Error('Browser page changed during image capture.');
  image = await scaleImageToFit(image, MAX_SIZE);
  let png = await image.toPng();
  while (png.length > MAX_BYTES && image.size().width > MIN_WIDTH) {
    image = await image.resize({ width: Math.floor(image.size().width / 2) });
    png = await image.toPng();
  }
  if (png.length > MAX_BYTES) {
    throw new Error('Browser image exceeds the response byte limit.');
  }
  return { png, ...image.size() };
}
