/*
 * Checks the image decoder with small pictures that sharp creates in memory. Results are encoded
 * as PNG and read back as raw RGBA bytes, so that the tests can compare single pixels. Content
 * that can't be decoded must give an empty image.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { createImageDecoder } from './images';

const images = createImageDecoder();

/** Creates an image of 2 × 1 pixels: red, then half-transparent blue. */
const twoPixels = () =>
  sharp(Buffer.from([255, 0, 0, 255, 0, 0, 255, 128]), {
    raw: { width: 2, height: 1, channels: 4 },
  });
const pixelsOf = async (png: Uint8Array) => [...(await sharp(png).ensureAlpha().raw().toBuffer())];

it('a decoded image can be cropped, resized and encoded', async () => {
  const image = await images.decode(await twoPixels().png().toBuffer());
  expect(image.size()).toEqual({ width: 2, height: 1 });
  // The area reaches beyond the image and is cut to it: the width becomes min(2, 1 + 5) - 1 = 1,
  // which leaves the blue pixel.
  const right = await image.crop({ x: 1, y: 0, width: 5, height: 5 });
  expect(await pixelsOf(await right.toPng())).toEqual([0, 0, 255, 128]);
  // With only a width, the ratio of 2:1 is kept, so the height becomes 16. With both sides, the
  // picture is stretched.
  expect((await image.resize({ width: 32 })).size()).toEqual({ width: 32, height: 16 });
  expect((await image.resize({ width: 32, height: 32 })).size()).toEqual({ width: 32, height: 32 });
  expect((await images.decode(await image.toDataUrl())).size()).toEqual(image.size());
  expect((await sharp(await image.toJpeg(85)).metadata()).format).toBe('jpeg');
  expect((await image.crop({ x: 2, y: 0, width: 1, height: 1 })).isEmpty()).toBe(true);
});

it('a grayscale image with 16 bits per channel can be decoded', async () => {
  const grey = await twoPixels().greyscale().toColourspace('grey16').png().toBuffer();
  const image = await images.decode(grey);
  // Two pixels with four channels of one byte each give 8 values.
  expect(await pixelsOf(await image.toPng())).toHaveLength(8);
});

// The web address isn't downloaded: without the `data:` prefix, it counts as empty content. The
// lone `%` makes `decodeURIComponent` throw, which `decode` catches.
it.each([
  ['a text', new TextEncoder().encode('no picture')],
  ['an empty file', new Uint8Array()],
  ['a web address', 'https://example.com/icon.png'],
  ['a broken data address', 'data:image/png,%'],
])('images.decode returns an empty image instead of an error for %s', async (_name, source) => {
  const image = await images.decode(source);
  expect(image.isEmpty()).toBe(true);
  expect((await image.resize({ width: 10 })).isEmpty()).toBe(true);
  expect(await image.toPng()).toHaveLength(0);
});
