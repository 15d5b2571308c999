import { anyTextField } from './menu-focus';

const DOUBLE_PRESS_MS = 500;

/** Whether a key would activate a control or send a prompt. In a text field, Space only types a space. */
const isActivation = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' || (key === ' ' && !(target as Element).closest(anyTextField));

/**
 * Blocks the second of two quick presses on an element if it would reach another element that has
 * appeared or got the focus since. The same applies to a key that is still held. Any other press in
 * between ends this.
 */
export function keepSecondPress(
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
  // A click by a key has no count.
  for (const type of detail
    ? (['mousedown', 'click', 'dblclick'] as const)
    : (['keydown'] as const)) {
    window.addEventListener(type, keep, { capture: true, signal: nextPress.signal });
  }
}

/**
 * The `ref` of a field that takes the focus as it opens: a double click on what has opened it would take that away
 * again, or press the button that stands there by then. One on what closes it would open it once more.
 */
export function keepDoubleClick(field: Element | null) {
  if (!field) return;
  const keep = () => keepSecondPress(field, { timeStamp: performance.now(), detail: 1 });
  keep();
  return keep;
}
