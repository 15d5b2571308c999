import { anyTextField } from './menu-focus';

const DOUBLE_PRESS_MS = 500;

/** Returns whether the key may press a button or send a prompt. Space does neither in a text field. */
const isActivation = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' || (key === ' ' && !(target as Element).closest(anyTextField));

/**
 * Makes the second half of an accidental double click or double key press have no effect outside `pressed`. It could
 * otherwise press a button that has just appeared there. Also ignores the repeated events of a key that is held down.
 */
export function ignoreSecondPressOutside(
  pressed: Element,
  { timeStamp, detail }: Pick<UIEvent, 'timeStamp' | 'detail'>,
): void {
  const nextPress = new AbortController();
  const isSecond = (event: MouseEvent | KeyboardEvent) =>
    event instanceof KeyboardEvent
      ? isActivation(event) && (event.repeat || event.timeStamp - timeStamp < DOUBLE_PRESS_MS)
      : event.detail > 1;
  const keep = (event: MouseEvent | KeyboardEvent) => {
    if (!isSecond(event)) nextPress.abort();
    else if (!pressed.contains(event.target as Node)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  // `detail` is the number of clicks. It is 0 if a key press has caused the click event.
  for (const type of detail
    ? (['mousedown', 'click', 'dblclick'] as const)
    : (['keydown'] as const)) {
    window.addEventListener(type, keep, { capture: true, signal: nextPress.signal });
  }
}

/**
 * A `ref` for a field that appears after a click. If the user double-clicks, the second click is ignored: it could move
 * the focus out of the field, or press a button that has just appeared. The same applies when the field disappears.
 */
export function ignoreDoubleClickOutside(field: Element | null) {
  if (!field) return;
  const keep = () => ignoreSecondPressOutside(field, { timeStamp: performance.now(), detail: 1 });
  keep();
  return keep;
}
