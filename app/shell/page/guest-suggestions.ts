import type { SelectBox } from '../guest-frames';
import { listenLast } from './last-listener';

const WRITABLE =
  'input:is(:not([type]), [type="text" i], [type="search" i], [type="url" i], [type="tel" i], [type="email" i], [type="number" i])[list]';

function fieldOf(event: Event): HTMLInputElement | null {
  const [target] = event.composedPath();
  if (!event.isTrusted || !(target instanceof HTMLInputElement) || !target.matches(WRITABLE))
    return null;
  return target.list && !target.readOnly && !target.disabled ? target : null;
}

/** What the field's list has for what stands in it. */
function describe(field: HTMLInputElement): SelectBox {
  const { left, top, width, height } = field.getBoundingClientRect();
  const sought = field.value.toLowerCase();
  const options = [...(field.list as HTMLDataListElement).options].map((option, index) => {
    const { value, label, disabled: isDisabled } = option;
    const text = label === value ? value : `${value} – ${label}`;
    return { index, label: text, group: null, isDisabled };
  });
  return {
    left,
    top,
    width,
    height,
    fontSize: Number.parseFloat(getComputedStyle(field).fontSize),
    selected: -1,
    isTypedIn: true,
    options: options.filter(
      ({ label, isDisabled }) => !isDisabled && label.toLowerCase().includes(sought),
    ),
  };
}

/**
 * The suggestions for a field are a window of the browser's own, too, and drawn like a select box's. The
 * answer takes the user's choice.
 */
export function watchSuggestions(
  show: (box: SelectBox | null) => void,
): (index: number | null) => void {
  let open: HTMLInputElement | null = null;

  const close = () => {
    if (!open) return;
    open = null;
    show(null);
  };
  const offer = (event: Event) => {
    const field = fieldOf(event);
    const box = field && describe(field);
    // Nothing helps whoever has written the only one already.
    const isOver = box?.options.every(({ label }) => label === field?.value);
    if (!box || isOver) {
      close();
      return;
    }
    open = field;
    show(box);
  };
  listenLast('click', offer);
  listenLast('input', offer);
  listenLast('keydown', (event) => {
    if (event.key === 'ArrowDown' && !event.defaultPrevented && fieldOf(event)) offer(event);
    // What is written is done with.
    if (event.key === 'Enter') close();
  });
  for (const name of ['focusout', 'scroll', 'resize']) {
    window.addEventListener(name, close, { capture: true, passive: true });
  }

  return (index) => {
    const field = open;
    open = null;
    const option =
      index === null ? null : (field?.list as HTMLDataListElement | null)?.options[index];
    if (!field || !option) return;
    field.value = option.value;
    field.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  };
}
