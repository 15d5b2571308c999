import type { ValueBox } from '../guest-frames';

/** Lets the user pick a date, a time or a colour for a box in the guest's page. */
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

  /** `origin` is where the picture begins, `scale` how large the page is drawn in it. */
  open({ left, top, width, height, ...box }: ValueBox, origin: DOMRect, scale: number): void {
    const { element } = this;
    const { type, value, min, max, step } = box;
    element.hidden = false;
    Object.assign(element, { type, min, max, step, value });
    element.style.left = `${origin.left + left * scale}px`;
    element.style.top = `${origin.top + top * scale}px`;
    element.style.width = `${width * scale}px`;
    element.style.height = `${height * scale}px`;
    // The picker opens where the element is, which is laid out by this question.
    element.getBoundingClientRect();
    try {
      element.showPicker();
    } catch (error) {
      // The page asked long after the user's last press.
      console.warn('A page could not open its picker:', error);
    }
  }

  /** A box without a place closes its picker. */
  close(): void {
    this.element.hidden = true;
  }
}
