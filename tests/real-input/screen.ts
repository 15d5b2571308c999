import { readFile } from 'node:fs/promises';

export type Color = readonly [red: number, green: number, blue: number];

/**
 * Returns the positions of all pixels with exactly this color, from top to bottom. The display stores its picture in
 * the XWD format: a header of big-endian numbers, a color table, and four bytes for each pixel (blue, green, red and an
 * unused one).
 */
export async function findPixelsByColor(
  pictureFile: string,
  [red, green, blue]: Color,
): Promise<{ x: number; y: number }[]> {
  const file = await readFile(pictureFile);
  const readHeader = (index: number) => file.readUInt32BE(index * 4);
  const begin = readHeader(0) + readHeader(19) * 12;
  const [width, height] = [readHeader(4), readHeader(5)];
  const places: { x: number; y: number }[] = [];
  for (let index = 0; index < width * height; index++) {
    const at = begin + index * 4;
    if (file[at] === blue && file[at + 1] === green && file[at + 2] === red) {
      places.push({ x: index % width, y: Math.floor(index / width) });
    }
  }
  return places;
}
