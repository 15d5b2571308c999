/** Draws the pictures of a guest as they come, each as large as its pixels on the screen. */
export class GuestCanvas {
  readonly element = document.createElement('canvas');
  private readonly context = this.element.getContext('bitmaprenderer');
  private received = 0;
  private shown = 0;

  async show(picture: ArrayBuffer): Promise<void> {
    const turn = ++this.received;
    const bitmap = await createImageBitmap(new Blob([picture]));
    // Decoding may let a later picture pass.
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
