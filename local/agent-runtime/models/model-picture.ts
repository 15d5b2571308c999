import sharp from 'sharp';

/** Providers refuse longer sides as soon as a conversation holds many pictures. */
const LONGEST_SIDE = 2_000;
const LARGEST_BASE64 = 5 * 1024 * 1024;
/** What every provider takes. */
const TAKEN = new Map([
  ['png', 'image/png'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
]);

export interface ModelPicture {
  /** In base64. */
  data: string;
  mediaType: string;
}

export const getBase64Length = (bytes: number): number => Math.ceil(bytes / 3) * 4;

/** A picture in a form that every provider takes; null for bytes that are no picture, or a broken one. */
export async function convertPictureForModel(bytes: Uint8Array): Promise<ModelPicture | null> {
  try {
    const { format, width, height, pages = 1, orientation = 1 } = await sharp(bytes).metadata();
    const mediaType = TAKEN.get(format);
    const isGood =
      Math.max(width, height) <= LONGEST_SIDE &&
      getBase64Length(bytes.length) <= LARGEST_BASE64 &&
      pages === 1 &&
      orientation === 1;
    if (mediaType && isGood) return { data: Buffer.from(bytes).toString('base64'), mediaType };
    const scaled = await sharp(bytes)
      .autoOrient()
      .resize(LONGEST_SIDE, LONGEST_SIDE, { fit: 'inside', withoutEnlargement: true })
      .webp({ quality: 90 })
      .toBuffer();
    return { data: scaled.toString('base64'), mediaType: 'image/webp' };
  } catch {
    return null;
  }
}
