export interface ImageSize {
  width: number;
  height: number;
}

/** A decoded picture; each operation answers a new one. */
export interface ShellImage {
  isEmpty(): boolean;
  size(): ImageSize;
  crop(area: { x: number; y: number; width: number; height: number }): Promise<ShellImage>;
  /** One side alone keeps the proportions. */
  resize(size: Partial<ImageSize>): Promise<ShellImage>;
  toPng(): Promise<Uint8Array>;
  toJpeg(quality: number): Promise<Uint8Array>;
  toDataUrl(): Promise<string>;
}

export interface ShellImages {
  /** Bytes or a data address; what cannot be read gives an empty image. */
  decode(source: Uint8Array | string): Promise<ShellImage>;
}
