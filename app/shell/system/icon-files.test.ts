import sharp from 'sharp';
import { expect, it } from 'vitest';
import { createImageDecoder } from './images';

const images = createImageDecoder();
const RED = [255, 0, 0, 255];

/** Creates an icon file that contains the given square pictures. */
function iconFile(...pictures: { side: number; content: Buffer }[]): Buffer {
  const header = Buffer.from([0, 0, 1, 0, pictures.length, 0]);
  let start = header.length + 16 * pictures.length;
  const entries = pictures.map(({ side, content }) => {
    const entry = Buffer.from([side, side, 0, 0, 1, 0, 32, 0, 0, 0, 0, 0, 0, 0, 0, 0]);
    entry.writeUInt32LE(content.length, 8);
    entry.writeUInt32LE(start, 12);
    start += content.length;
    return entry;
  });
  return Buffer.concat([header, ...entries, ...pictures.map(({ content }) => content)]);
}

/**
 * Creates a square bitmap in the format of icon files. In this format, the height in the header is double the image's
 * actual height, and the first byte of each pixel is its blue value. `claimedSide` can put a false size in the header.
 */
function bitmap(side: number, claimedSide = side): Buffer {
  const header = Buffer.alloc(40);
  header.writeUInt32LE(40, 0);
  header.writeUInt32LE(claimedSide, 4);
  header.writeUInt32LE(claimedSide * 2, 8);
  header.writeUInt16LE(1, 12);
  header.writeUInt16LE(32, 14);
  const [red = 0, green = 0, blue = 0, alpha = 0] = RED;
  return Buffer.concat([
    header,
    Buffer.alloc(side * side * 4, Buffer.from([blue, green, red, alpha])),
  ]);
}

const png = (side: number) =>
  sharp({ create: { width: side, height: side, channels: 4, background: 'red' } })
    .png()
    .toBuffer();

it('decoding an icon file that contains several images returns the largest image', async () => {
  for (const file of [
    iconFile({ side: 2, content: bitmap(2) }, { side: 4, content: bitmap(4) }),
    iconFile({ side: 4, content: await png(4) }, { side: 2, content: bitmap(2) }),
  ]) {
    const image = await images.decode(file);
    expect(image.size()).toEqual({ width: 4, height: 4 });
    const pixels = await sharp(await image.toPng())
      .raw()
      .toBuffer();
    expect([...pixels.subarray(0, 4)]).toEqual(RED);
  }
});

it.each([
  ['claims a huge picture', iconFile({ side: 4, content: bitmap(4, 60_000) })],
  ['is cut off', iconFile({ side: 4, content: bitmap(4) }).subarray(0, 50)],
  ['has no picture', iconFile()],
])('returns an empty image for an icon file that %s', async (_name, file) => {
  expect((await images.decode(file)).isEmpty()).toBe(true);
});
