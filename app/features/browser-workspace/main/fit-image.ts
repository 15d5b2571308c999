import type { ShellImage } from '../../../shell';

/** Scales an image down to the maximum size if it is larger. */
export async function scaleImageToFit(
  image: ShellImage,
  maxSize: { width: number; height: number },
): Promise<ShellImage> {
  const { width, height } = image.size();
  const scale = Math.min(1, maxSize.width / width, maxSize.height / height);
  if (scale === 1) return image;
  return image.resize({ width: Math.floor(width * scale), height: Math.floor(height * scale) });
}
