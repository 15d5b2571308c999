import type { SharpOptions } from 'sharp';

const HEADER_BYTES = 6;
const ENTRY_BYTES = 16;
const LARGEST_SIDE = 256;
const PNG_START = 0x89504e47;

/** No other picture begins like this. */
export const isIconFile = ([a, b, c, d]: Uint8Array): boolean =>
  a === 0 && b === 0 && c === 1 && d === 0;

/** The largest picture of an icon file (".ico"), which sharp can't read, as sharp takes it. */
export async function readIconFile(
  file: Buffer,
): Promise<{ bytes: Uint8Array; options: SharpOptions }> {
  const count = Math.min(file.readUInt16LE(4), Math.floor(file.length / ENTRY_BYTES));
  const entries = Array.from({ length: count }, (_, index) =>
    file.subarray(HEADER_BYTES + index * ENTRY_BYTES).subarray(0, ENTRY_BYTES),
  );
  // A side of 256 is written as 0.
  const side = (entry: Buffer) => entry.readUInt8(0) || LARGEST_SIDE;
  const [largest] = entries.sort((one, other) => side(other) - side(one));
  if (!largest) throw new Error('The icon file is empty.');
  const start = largest.readUInt32LE(12);
  const picture = file.subarray(start, start + largest.readUInt32LE(8));
  if (picture.readUInt32BE(0) === PNG_START) return { bytes: picture, options: {} };

  // The decoder reads every entry, at whatever size the picture claims: a small file can take minutes.
  if (Math.max(picture.readUInt32LE(4), picture.readUInt32LE(8) / 2) > LARGEST_SIDE) {
    throw new Error('The icon is too large.');
  }
  const alone = Buffer.concat([file.subarray(0, HEADER_BYTES), largest, picture]);
  alone.writeUInt16LE(1, 4);
  // The decoder trusts these; a cut-off picture is shorter than its entry says.
  alone.writeUInt32LE(picture.length, HEADER_BYTES + 8);
  alone.writeUInt32LE(HEADER_BYTES + ENTRY_BYTES, HEADER_BYTES + 12);
  const { default: decodeIco } = await import('decode-ico');
  const [icon] = decodeIco(alone);
  if (!icon) throw new Error('The icon file is empty.');
  const { data, width, height } = icon;
  return { bytes: Buffer.from(data), options: { raw: { width, height, channels: 4 } } };
}
