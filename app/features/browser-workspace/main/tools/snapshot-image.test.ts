/*
 * Tests the size limits, the second attempt and the errors of screenshots with a fake guest. The
 * fake images contain no real picture: their dimensions and bytes per pixel determine how large
 * the PNG is, which lets each test reach a certain limit.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, it, vi } from 'vitest';
import type { ShellImage } from '../../../../shell';
import { createFakeDesktopShell } from '../../../../shell/fake';
import type { FakeGuest } from '../../../../shell/fake/contents';
import { ActionTimeLimit } from './action-time';
import { captureSnapshotImage } from './snapshot-image';

/** Creates an image whose PNG has `bytesOfPixel` bytes for each pixel. */
function createImage(width: number, height: number, bytesOfPixel: number): ShellImage {
  return {
    isEmpty: () => width === 0,
    size: () => ({ width, height }),
    // Uses only the width and derives the height from it, so 1280x720 resized to a width of 640
    // becomes 640x360.
    resize: async (size) => {
      const scale = (size.width ?? width) / width;
      return createImage(Math.floor(width * scale), Math.floor(height * scale), bytesOfPixel);
    },
    toPng: async () => new Uint8Array(width * height * bytesOfPixel),
  } as ShellImage;
}

const { signal } = new AbortController();
let guest: FakeGuest;
let capture: (picture: ShellImage, isSame?: boolean) => Promise<string>;

// Each test gets a new guest, so a spy on `capture` doesn't affect the next test.
beforeEach(() => {
  const page = createFakeDesktopShell().windows.create({ title: '', width: 1, height: 1 }).contents;
  guest = page.attachGuest({ partition: 'persist:a' }) as FakeGuest;
  capture = async (picture, isSame = true) => {
    guest.picture = picture;
    const time = new ActionTimeLimit(30_000);
    const { width, height } = await captureSnapshotImage(guest, time, signal, () => isSame);
    return `${width}x${height}`;
  };
});

it('captureSnapshotImage scales images down to the limits of a tool result', async () => {
  expect(await capture(createImage(900, 700, 1))).toBe('900x700');
  // Only the width limit applies: 1280 * 720 * 1 is 921,600 bytes.
  expect(await capture(createImage(2560, 1440, 1))).toBe('1280x720');
  // The dimensions fit, but 2,764,800 bytes don't. Halving the width leaves 640 * 360 * 3 =
  // 691,200 bytes.
  expect(await capture(createImage(1280, 720, 3))).toBe('640x360');
});

it('captureSnapshotImage tries again if the page is drawn slowly', async () => {
  const captureSpy = vi.spyOn(guest, 'capture');
  // The first capture never finishes and is given up after one second. The second takes 1100 ms,
  // so it succeeds only if that short limit no longer applies.
  captureSpy.mockReturnValueOnce(new Promise(() => {}));
  captureSpy.mockImplementationOnce(async () => {
    await sleep(1100);
    return createImage(900, 700, 1);
  });
  expect(await capture(createImage(0, 0, 1))).toBe('900x700');
});

it('captureSnapshotImage throws an error with the reason if there is no image', async () => {
  await expect(capture(createImage(0, 0, 1))).rejects.toThrow('empty image');
  // 5,400,000 bytes are too many, but an image 300 pixels wide is already below the minimum width
  // for halving.
  await expect(capture(createImage(300, 2000, 9))).rejects.toThrow('byte limit');
  await expect(capture(createImage(900, 700, 1), false)).rejects.toThrow('changed during image');
});
