import type { ValueBox } from '../guest-frames';

const TYPES = ['color', 'date', 'datetime-local', 'month', 'time', 'week'];
const OPEN_BOX = TYPES.map((type) => `input[type="${type}"]:open`).join();
/** After any of these, the page's or the browser's own code may have opened a picker. */
const OCCASIONS = ['click', 'keydown', 'focusin'];

/** The box may stand in the shadow tree that the event came from. */
function findOpenBox(event: Event): HTMLInputElement | null {
  const [target] = event.composedPath();
  const root = target instanceof Node ? target.getRootNode() : document;
  const place = root instanceof ShadowRoot ? root : document;
  return (
    place.querySelector<HTMLInputElement>(OPEN_BOX) ??
    document.querySelector<HTMLInputElement>(OPEN_BOX)
  );
}

/** Closes the picker, and tells the page nothing. */
function closePicker(box: HTMLInputElement): void {
  const { type } = box;
  box.type = 'text';
  box.type = type;
}

/**
 * The picker of a date, a time or a colour is a window of the browser's own, which the picture of the
 * page lacks: the guest element opens one of its own instead. The answer takes the user's choice.
 */
export function watchValueBoxes(show: (box: ValueBox) => void): (value: string) => void {
  let open: HTMLInputElement | null = null;

  const takeOver = (box: HTMLInputElement) => {
    open = box;
    closePicker(box);
    const { left, top, width, height } = box.getBoundingClientRect();
    const { type, value, min, max, step } = box;
    show({ left, top, width, height, type, value, min, max, step });
  };
  for (const name of OCCASIONS) {
    window.addEventListener(
      name,
      (event) => {
        // Pickers open once all listeners have heard the event.
        setTimeout(() => {
          const box = findOpenBox(event);
          if (box) takeOver(box);
        });
      },
      { capture: true, passive: true },
    );
  }

  return (value) => {
    const box = open;
    if (!box || value === box.value) return;
    box.value = value;
    box.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    box.dispatchEvent(new Event('change', { bubbles: true }));
  };
}
