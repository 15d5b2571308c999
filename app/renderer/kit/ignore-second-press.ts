import { anyTextField } from './menu-focus';

const DOUBLE_PRESS_MS = 500;

/**
 * Returns whether the key can press a button or send a prompt. This is true for Enter, and for Space outside of text
 * fields.
 */
const isActivation = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' || (key === ' ' && !(target as Element).closest(anyTextField));

/**
 * After a click or key press on `pressedElement`, another button may appear in its place. Prevents the second click of
 * a double click, or a key that is still held, from pressing this other button.
 */
export function preventSecondPressOnOtherElements(
  pressedElement: Element,
  { timeStamp, detail }: Pick<UIEvent, 'timeStamp' | 'detail'>,
): void {
  const listeners = new AbortController();
  const isSecondPress = (event: MouseEvent | KeyboardEvent) => {
    if (!(event instanceof KeyboardEvent)) return event.detail > 1;
    const isDoublePress = event.timeStamp - timeStamp < DOUBLE_PRESS_MS;
    return isActivation(event) && (event.repeat || isDoublePress);
  };
  const onPress = (event: MouseEvent | KeyboardEvent) => {
    if (!isSecondPress(event)) {
      listeners.abort();
    } else if (!pressedElement.contains(event.target as Node)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  // `detail` is 0 for a click that was caused by a key press.
  const eventTypes = detail
    ? (['mousedown', 'click', 'dblclick'] as const)
    : (['keydown'] as const);
  for (const type of eventTypes) {
    window.addEventListener(type, onPress, { capture: true, signal: listeners.signal });
  }
}

/**
 * A `ref` for a field that appears and disappears with a click. Ignores the second click of a double click, which could
 * otherwise take the focus from the field or press a button that has just appeared.
 */
export function keepFieldFocusedOnDoubleClick(field: Element | null): (() => void) | undefined {
  if (!field) return;
  const keep = () =>
    preventSecondPressOnOtherElements(field, { timeStamp: performance.now(), detail: 1 });
  keep();
  return keep;
}
