import type { Sharp, SharpOptions } from 'sharp';
import type { ImageSize, ShellImage, ShellImageDecoder } from '../images';
import { getLargestIconPicture, hasIcoSignature } from './icon-files';

/**
 * Images with more pixels than this aren't decoded, because even a small file can contain an image that would fill the
 * memory.
 */
const MOST_PIXELS = 64 * 1024 * 1024;
const CHANNELS = 4;

/** Opens an image with sharp, which is imported only now, because it would slow down the application's start. */
async function open(source: Uint8Array, options: SharpOptions): Promise<Sharp> {
  const { default: sharp } = await import('sharp');
  return sharp(source, options);
}

/** An image that is kept as uncompressed RGBA pixels, so that it isn't encoded again after each operation. */
class PixelImage implements ShellImage {
  constructor(
    private readonly pixels: Buffer,
    private readonly sides: ImageSize,
  ) {}

  isEmpty = () => this.pixels.length === 0;
  size = () => ({ ...this.sides });

  async crop(area: { x: number; y: number } & ImageSize): Promise<ShellImage> {
    const left = Math.max(0, Math.round(area.x));
    const top = Math.max(0, Math.round(area.y));
    const width = Math.min(this.sides.width, Math.round(area.x + area.width)) - left;
    const height = Math.min(this.sides.height, Math.round(area.y + area.height)) - top;
    if (this.isEmpty() || width <= 0 || height <= 0) return EMPTY;
    return fromPipeline((await this.pipeline()).extract({ left, top, width, height }));
  }

  async resize(size: Partial<ImageSize>): Promise<ShellImage> {
    if (this.isEmpty()) return EMPTY;
    const [width, height] = [size.width, size.height].map(
      (side) => side && Math.max(1, Math.round(side)),
    );
    const fit = width && height ? 'fill' : 'cover';
    return fromPipeline((await this.pipeline()).resize({ width, height, fit }));
  }

  async toPng(): Promise<Uint8Array> {
    return this.isEmpty() ? EMPTY.pixels : (await this.pipeline()).png().toBuffer();
  }

  async toJpeg(quality: number): Promise<Uint8Array> {
    if (this.isEmpty()) return EMPTY.pixels;
    return (await this.pipeline()).flatten({ background: 'white' }).jpeg({ quality }).toBuffer();
  }

  async toDataUrl(): Promise<string> {
    return `data:image/png;base64,${Buffer.from(await this.toPng()).toString('base64')}`;
  }

  private pipeline = () => open(this.pixels, { raw: { ...this.sides, channels: CHANNELS } });
}

const EMPTY = new PixelImage(Buffer.alloc(0), { width: 0, height: 0 });

async function fromPipeline(pipeline: Sharp): Promise<ShellImage> {
  const { data, info } = await pipeline
    .toColourspace('srgb')
    .ensureAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer({ resolveWithObject: true });
  return new PixelImage(data, { width: info.width, height: info.height });
}

function bytesOf(address: string): Uint8Array {
  const [, options = '', content = ''] = /^data:([^,]*),(.*)$/s.exec(address) ?? [];
  return options.endsWith(';base64')
    ? Buffer.from(content, 'base64')
    : Buffer.from(decodeURIComponent(content));
}

/** Creates the decoder for images. It returns an empty image for content that is not an image. */
export function createImageDecoder(): ShellImageDecoder {
  return {
    async decode(source) {
      try {
        const file = typeof source === 'string' ? bytesOf(source) : source;
        const { bytes, options } = hasIcoSignature(file)
          ? await getLargestIconPicture(Buffer.from(file))
          : { bytes: file, options: {} };
        const image = await open(bytes, { limitInputPixels: MOST_PIXELS, ...options });
        // Rotates photos as their metadata requires.
        return await fromPipeline(image.autoOrient());
      } catch {
        return EMPTY;
      }
    },
  };
}
