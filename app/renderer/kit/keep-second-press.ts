const DOUBLE_PRESS_MS = 500;

/**
 * The second of two quick presses on something was meant for it, too, as is a key that is still held, whatever
 * has come into its place since.
 */
export function keepSecondPress(
  pressed: Element,
  { timeStamp, detail }: Pick<UIEvent, 'timeStamp' | 'detail'>,
): void {
  const nextPress = new AbortController();
  const isSecond = (event: MouseEvent | KeyboardEvent) =>
    event instanceof KeyboardEvent
      ? /^(?:Enter| )$/.test(event.key) &&
        (event.repeat || event.timeStamp - timeStamp < DOUBLE_PRESS_MS)
      : event.detail > 1;
  const keep = (event: MouseEvent | KeyboardEvent) => {
    if (pressed.contains(event.target as Node)) return;
    if (isSecond(event)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else nextPress.abort();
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
