import { readFile } from 'node:fs/promises';

export type Colour = readonly [red: number, green: number, blue: number];

/**
 * The places where a display shows exactly this colour, from the top down. The file in which it keeps its
 * picture is that of a window dump: a head of big numbers, a table of colours, and blue, green, red and
 * nothing for each point.
 */
export async function findColour(
  pictureFile: string,
  [red, green, blue]: Colour,
): Promise<{ x: number; y: number }[]> {
  const file = await readFile(pictureFile);
  const head = (index: number) => file.readUInt32BE(index * 4);
  const begin = head(0) + head(19) * 12;
  const [width, height] = [head(4), head(5)];
  const places: { x: number; y: number }[] = [];
  for (let index = 0; index < width * height; index++) {
    const at = begin + index * 4;
    if (file[at] === blue && file[at + 1] === green && file[at + 2] === red) {
      places.push({ x: index % width, y: Math.floor(index / width) });
    }
  }
  return places;
}
