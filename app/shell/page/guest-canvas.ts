const FIRST_BYTE_OF_PNG = 0x89;

/** Decodes a PNG or JPEG picture, each with the function that is faster for its format. */
async function decode(picture: ArrayBuffer): Promise<ImageBitmap> {
  if (new Uint8Array(picture, 0, 1)[0] !== FIRST_BYTE_OF_PNG) {
    return createImageBitmap(new Blob([picture]));
  }
  const decoder = new ImageDecoder({ data: picture, type: 'image/png' });
  try {
    const { image } = await decoder.decode();
    const bitmap = await createImageBitmap(image);
    image.close();
    return bitmap;
  } finally {
    decoder.close();
  }
}

/**
 * Draws the pictures of a guest page as they arrive, without scaling them: one of their pixels is one pixel
 * of the screen.
 */
export class GuestCanvas {
  readonly element = document.createElement('canvas');
  private readonly context = this.element.getContext('bitmaprenderer');
  private received = 0;
  private shown = 0;

  async show(picture: ArrayBuffer): Promise<void> {
    const turn = ++this.received;
    const bitmap = await decode(picture);
    // Skips this picture if a newer one has overtaken it during decoding.
    if (turn < this.shown) {
      bitmap.close();
      return;
    }
    this.shown = turn;
    const { element } = this;
    const { width, height } = bitmap;
    if (element.width !== width || element.height !== height) {
      element.width = width;
      element.height = height;
      this.fit();
    }
    this.context?.transferFromImageBitmap(bitmap);
  }

  fit(): void {
    const { element } = this;
    element.style.width = `${element.width / window.devicePixelRatio}px`;
    element.style.height = `${element.height / window.devicePixelRatio}px`;
  }
}
