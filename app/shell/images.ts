export interface ImageSize {
  width: number;
  height: number;
}

/** A decoded image. `crop` and `resize` return a new image. */
export interface ShellImage {
  isEmpty(): boolean;
  size(): ImageSize;
  crop(area: { x: number; y: number; width: number; height: number }): Promise<ShellImage>;
  /** Resizes the image. If only one side is given, the proportions stay the same. */
  resize(size: Partial<ImageSize>): Promise<ShellImage>;
  toPng(): Promise<Uint8Array>;
  toJpeg(quality: number): Promise<Uint8Array>;
  toDataUrl(): Promise<string>;
}

export interface ShellImageDecoder {
  /** Decodes the content of an image file or a data URL. Returns an empty image if that isn't possible. */
  decode(source: Uint8Array | string): Promise<ShellImage>;
}
