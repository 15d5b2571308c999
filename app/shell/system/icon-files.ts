import type { SharpOptions } from 'sharp';

const HEADER_BYTES = 6;
const ENTRY_BYTES = 16;
const LARGEST_SIDE = 256;
const PNG_START = 0x89504e47;

/** Returns whether the bytes begin with the signature of an icon file (".ico"). */
export const hasIcoSignature = ([a, b, c, d]: Uint8Array): boolean =>
  a === 0 && b === 0 && c === 1 && d === 0;

/**
 * Returns the largest picture of an icon file (".ico"), converted to a format that sharp can read, and the options that
 * sharp needs for it.
 */
export async function getLargestIconPicture(
  file: Buffer,
): Promise<{ bytes: Uint8Array; options: SharpOptions }> {
  const count = Math.min(file.readUInt16LE(4), Math.floor(file.length / ENTRY_BYTES));
  const entries = Array.from({ length: count }, (_, index) =>
    file.subarray(HEADER_BYTES + index * ENTRY_BYTES).subarray(0, ENTRY_BYTES),
  );
  // ICO files store a width of 256 pixels as 0.
  const getWidth = (entry: Buffer) => entry.readUInt8(0) || LARGEST_SIDE;
  const [largestEntry] = entries.sort((a, b) => getWidth(b) - getWidth(a));
  if (!largestEntry) throw new Error('The icon file is empty.');
  const pictureLength = largestEntry.readUInt32LE(8);
  const pictureStart = largestEntry.readUInt32LE(12);
  const picture = file.subarray(pictureStart, pictureStart + pictureLength);
  if (picture.readUInt32BE(0) === PNG_START) return { bytes: picture, options: {} };

  // Refuses a false size in the picture's header, because the decoder would trust it, and could take minutes for a
  // small file.
  const statedWidth = picture.readUInt32LE(4);
  // The height in an ICO file's bitmap header counts the picture and its mask, so halve it.
  const statedHeight = picture.readUInt32LE(8) / 2;
  if (Math.max(statedWidth, statedHeight) > LARGEST_SIDE) {
    throw new Error('The icon is too large.');
  }

  // Keeps only the largest picture of the ICO file, because decoding the others would take unnecessary time.
  const singlePictureFile = Buffer.concat([file.subarray(0, HEADER_BYTES), largestEntry, picture]);
  singlePictureFile.writeUInt16LE(1, 4);
  singlePictureFile.writeUInt32LE(picture.length, HEADER_BYTES + 8);
  singlePictureFile.writeUInt32LE(HEADER_BYTES + ENTRY_BYTES, HEADER_BYTES + 12);
  const { default: decodeIco } = await import('decode-ico');
  const [icon] = decodeIco(singlePictureFile);
  if (!icon) throw new Error('The icon file is empty.');
  const { data, width, height } = icon;
  return { bytes: Buffer.from(data), options: { raw: { width, height, channels: 4 } } };
}
