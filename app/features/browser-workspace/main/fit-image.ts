import type { ShellImage } from '../../../shell';

/** The whole picture, smaller where it has to be. */
export async function fitImage(
  image: ShellImage,
  most: { width: number; height: number },
): Promise<ShellImage> {
  const { width, height } = image.size();
  const scale = Math.min(1, most.width / width, most.height / height);
  if (scale === 1) return image;
  return image.resize({ width: Math.floor(width * scale), height: Math.floor(height * scale) });
}
