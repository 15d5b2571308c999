import sharp from 'sharp';

/**
 * In a conversation with many pictures, providers refuse pictures that are wider or higher than this number of pixels.
 */
const LONGEST_SIDE = 2_000;
const LARGEST_BASE64 = 5 * 1024 * 1024;
const ACCEPTED_FORMATS = new Map([
  ['png', 'image/png'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
]);

export interface ModelPicture {
  /** The picture's bytes in Base64. */
  data: string;
  mediaType: string;
}

export const getBase64Length = (byteCount: number): number => Math.ceil(byteCount / 3) * 4;

/** Converts a picture to a form that every provider accepts. Returns null if the bytes aren't a valid picture. */
export async function convertPictureForModel(bytes: Uint8Array): Promise<ModelPicture | null> {
  try {
    const { format, width, height, pages = 1, orientation = 1 } = await sharp(bytes).metadata();
    const mediaType = ACCEPTED_FORMATS.get(format);
    const isAcceptedUnchanged =
      Math.max(width, height) <= LONGEST_SIDE &&
      getBase64Length(bytes.length) <= LARGEST_BASE64 &&
      pages === 1 &&
      orientation === 1;
    if (mediaType && isAcceptedUnchanged)
      return { data: Buffer.from(bytes).toString('base64'), mediaType };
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
