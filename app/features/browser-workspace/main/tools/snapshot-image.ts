import type { GuestContents, ShellImage } from '../../../../shell';
import { type ActionTime, pageInspectionWithTimeout } from './action-time';

const MOST_WIDTH = 1280;
const MOST_HEIGHT = 2160;
const MOST_BYTES = 1_500_000;
const NARROWEST = 320;
const CAPTURE_MS = 1000;
const RETRY_NEEDS_MS = 100;

export interface SnapshotImage {
  png: Uint8Array;
  width: number;
  height: number;
}

async function captureOnce(guest: GuestContents, time: ActionTime, signal: AbortSignal) {
  const timeoutMs = Math.min(CAPTURE_MS, time.leftMs);
  const image = await pageInspectionWithTimeout(guest.capture(), timeoutMs, signal);
  if (image.isEmpty()) throw new Error('Browser returned an empty image.');
  return image;
}

async function shrink(image: ShellImage): Promise<ShellImage> {
  const { width, height } = image.size();
  const scale = Math.min(1, MOST_WIDTH / width, MOST_HEIGHT / height);
  if (scale === 1) return image;
  return image.resize({ width: Math.floor(width * scale), height: Math.floor(height * scale) });
}

/** What is in view, small enough for an answer. Throws with the reason when there is no picture. */
export async function captureSnapshotImage(
  guest: GuestContents,
  time: ActionTime,
  signal: AbortSignal,
  isSamePage: () => boolean,
): Promise<SnapshotImage> {
  let image = await captureOnce(guest, time, signal).catch(async (error) => {
    if (signal.aborted || !isSamePage() || time.leftMs < RETRY_NEEDS_MS) throw error;
    await time.pause(signal);
    return captureOnce(guest, time, signal);
  });
  if (!isSamePage()) throw new Error('Browser page changed during image capture.');
  image = await shrink(image);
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
