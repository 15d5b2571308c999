import type { GuestContents } from '../../../../shell';
import { fitImage } from '../fit-image';
import { type ActionTime, pageInspectionWithTimeout } from './action-time';

const MOST_SIZE = { width: 1280, height: 2160 };
const MOST_BYTES = 1_500_000;
const NARROWEST = 320;
/** A first picture that takes longer may never come. */
const CAPTURE_MS = 1000;
const RETRY_NEEDS_MS = 100;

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

/** What is in view, small enough for an answer. Throws with the reason when there is no picture. */
export async function captureSnapshotImage(
  guest: GuestContents,
  time: ActionTime,
  signal: AbortSignal,
  isSamePage: () => boolean,
): Promise<SnapshotImage> {
  const firstMs = Math.min(CAPTURE_MS, time.leftMs);
  let image = await captureOnce(guest, firstMs, signal).catch(async (error) => {
    if (signal.aborted || !isSamePage() || time.leftMs < RETRY_NEEDS_MS) throw error;
    await time.pause(signal);
    // Large pages are drawn slowly where there is no graphics card.
    return captureOnce(guest, time.leftMs, signal);
  });
  if (!isSamePage()) throw new Error('Browser page changed during image capture.');
  image = await fitImage(image, MOST_SIZE);
  let png = await image.toPng();
  while (png.length > MOST_BYTES && image.size().width > NARROWEST) {
    image = await image.resize({ width: Math.floor(image.size().width / 2) });
    png = await image.toPng();
  }
  if (png.length > MOST_BYTES) {
    throw new Error('Browser image exceeds the response byte limit.');
  }
  return { png, ...image.size() };
}
