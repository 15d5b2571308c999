import type { ImageSize, ShellImage, ShellImageDecoder } from '../images';

/** An image that consists of a size and some bytes. Operations change the size, but never the bytes. */
export class FakeImage implements ShellImage {
  constructor(
    private readonly sides: ImageSize = { width: 1, height: 1 },
    private readonly bytes: Uint8Array = new Uint8Array([1]),
  ) {}

  isEmpty = () => this.sides.width === 0 || this.sides.height === 0;
  size = () => ({ ...this.sides });

  async crop({ width, height }: ImageSize): Promise<ShellImage> {
    return new FakeImage({ width, height }, this.bytes);
  }

  async resize({ width, height }: Partial<ImageSize>): Promise<ShellImage> {
    const scale = width ? width / this.sides.width : height ? height / this.sides.height : 1;
    return new FakeImage(
      {
        width: width ?? Math.round(this.sides.width * scale),
        height: height ?? Math.round(this.sides.height * scale),
      },
      this.bytes,
    );
  }

  toPng = async () => this.bytes;
  toJpeg = async () => this.bytes;
  toDataUrl = async () => `data:image/png;base64,${Buffer.from(this.bytes).toString('base64')}`;
}

export class FakeImages implements ShellImageDecoder {
  /**
   * Returns a fake image of 1 × 1 pixels, or an empty image if the source is empty. Tests can replace this function.
   */
  decode = async (source: Uint8Array | string): Promise<ShellImage> =>
    source.length === 0
      ? new FakeImage({ width: 0, height: 0 }, new Uint8Array())
      : new FakeImage(
          undefined,
          typeof source === 'string' ? new TextEncoder().encode(source) : source,
        );
}
