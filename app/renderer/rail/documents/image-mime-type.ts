import { fileExtension, isImageMimeType, mimeBaseType } from '../../identity/preview-kind';

const byExtension: Record<string, string> = {
  ico: 'image/x-icon',
  jpg: 'image/jpeg',
  svg: 'image/svg+xml',
};
const UNKNOWN = 'application/octet-stream';

/**
 * Returns the MIME type for showing a file as an image. If the file doesn't seem to be an image, returns the general
 * type for binary files.
 */
export function imageMimeType(
  name: string,
  recordedType: string | undefined,
  isTrusted: boolean,
): string {
  const recorded = isImageMimeType(recordedType) ? mimeBaseType(recordedType) : UNKNOWN;
  if (isTrusted) return recorded;
  const extension = fileExtension(name);
  const typeFromExtension = byExtension[extension] ?? `image/${extension}`;
  return isImageMimeType(typeFromExtension) ? typeFromExtension : recorded;
}
