import type { PickerField } from '../guest-messages';

/** Opens a picker in which the user chooses the value of a date, time or color field in a guest page. */
export class GuestValuePicker {
  readonly element = document.createElement('input');

  constructor(enter: (value: string) => void) {
    const { element } = this;
    element.className = 'picker';
    element.tabIndex = -1;
    element.ariaHidden = 'true';
    element.hidden = true;
    element.addEventListener('change', () => enter(element.value));
  }

  /**
   * Opens the date, time or color picker for a field in the guest page. `origin` is the position of the canvas on which
   * the page is drawn, and `scale` is the scale of the drawing.
   */
  open({ left, top, width, height, ...box }: PickerField, origin: DOMRect, scale: number): void {
    const { element } = this;
    const { type, value, min, max, step } = box;
    element.hidden = false;
    Object.assign(element, { type, min, max, step, value });
    element.style.left = `${origin.left + left * scale}px`;
    element.style.top = `${origin.top + top * scale}px`;
    element.style.width = `${width * scale}px`;
    element.style.height = `${height * scale}px`;
    // Makes the browser update the element's layout, because the picker opens at the element's position.
    element.getBoundingClientRect();
    try {
      element.showPicker();
    } catch (error) {
      console.warn('Could not open the picker of a page:', error);
    }
  }

  /** Closes the picker by hiding its input element. */
  close(): void {
    this.element.hidden = true;
  }
}
