import type { PickerField } from '../guest-messages';

const TYPES = ['color', 'date', 'datetime-local', 'month', 'time', 'week'];
const OPEN_FIELD = TYPES.map((type) => `input[type="${type}"]:open`).join();
/** The events that can open the picker of a date, time or color field. */
const OPENING_EVENTS = ['click', 'keydown', 'focusin'];

/** Returns the field whose picker is open. It may be in the shadow tree in which the event occurred. */
function findOpenField(event: Event): HTMLInputElement | null {
  const [target] = event.composedPath();
  const root = target instanceof Node ? target.getRootNode() : document;
  const searchRoot = root instanceof ShadowRoot ? root : document;
  return (
    searchRoot.querySelector<HTMLInputElement>(OPEN_FIELD) ??
    document.querySelector<HTMLInputElement>(OPEN_FIELD)
  );
}

/** Closes the field's picker by changing the type of the input for a moment. This causes no event in the page. */
function closePicker(box: HTMLInputElement): void {
  const { type } = box;
  box.type = 'text';
  box.type = type;
}

/**
 * Replaces the browser's pickers for dates, times and colors, which would open in an invisible window. Returns a
 * function that enters the chosen value.
 */
export function interceptDateAndColorPickers(
  openPicker: (field: PickerField) => void,
): (chosenValue: string) => void {
  let openField: HTMLInputElement | null = null;

  const replacePicker = (field: HTMLInputElement) => {
    openField = field;
    closePicker(field);
    const { left, top, width, height } = field.getBoundingClientRect();
    const { type, value, min, max, step } = field;
    openPicker({ left, top, width, height, type, value, min, max, step });
  };
  for (const name of OPENING_EVENTS) {
    window.addEventListener(
      name,
      (event) => {
        // Waits until all listeners of the event have run, because any of them can still prevent the browser from
        // opening its picker.
        setTimeout(() => {
          const field = findOpenField(event);
          if (field) replacePicker(field);
        });
      },
      { capture: true, passive: true },
    );
  }

  return (value) => {
    if (!openField || value === openField.value) return;
    openField.value = value;
    openField.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    openField.dispatchEvent(new Event('change', { bubbles: true }));
  };
}
