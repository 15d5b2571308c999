/**
 * A disabled item can't take the focus; the wrapper that explains it can. A row's further controls are
 * reached from its item.
 */
const stops = [
  ':is(.u-picker-item, [role^="menuitem"]):not(:disabled, [data-disabled], .u-picker-row > .button)',
  '.disabled-control-hint[data-active="true"]:has(:disabled, [data-disabled])',
].join();

export const textField = 'input:is([type="text"], [type="search"], :not([type]))';

/** Matches text fields with one or more lines, and editors. */
export const anyTextField = `textarea, [contenteditable="true"], ${textField}`;

/** What moves something of its own with the arrow keys. */
const ownsArrows = [
  'textarea, select, [contenteditable="true"]',
  '[role="slider"], [role="spinbutton"], [role="radio"], [role="tab"]',
  'input:not([type="text"], [type="search"], [type="checkbox"], :not([type]))',
].join();

const stopsOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLElement>(stops)];

const isChord = ({ ctrlKey, metaKey, altKey }: KeyboardEvent) => ctrlKey || metaKey || altKey;

/** The item that has the focus, itself or through another control of its row. */
const focusedIndex = (items: HTMLElement[]) =>
  items.findIndex((item) =>
    (item.closest('.u-picker-row') ?? item).contains(document.activeElement),
  );

function nextIndex(key: string, current: number, last: number): number | null {
  if (key === 'ArrowDown') return current === last ? 0 : current + 1;
  if (key === 'ArrowUp') return current <= 0 ? last : current - 1;
  const isInText = document.activeElement?.matches(textField);
  if (key === 'Home' && !isInText) return 0;
  if (key === 'End' && !isInText) return last;
  return null;
}

/** Moves the focus between the items of an open menu, where the key asks for that. */
export function moveInMenu(menu: HTMLElement, event: KeyboardEvent): void {
  if (event.defaultPrevented || event.shiftKey || isChord(event)) return;
  if (document.activeElement?.matches(ownsArrows)) return;
  const items = stopsOf(menu);
  const next = nextIndex(event.key, focusedIndex(items), items.length - 1);
  if (next === null || items.length === 0) return;
  event.preventDefault();
  items[next]?.focus();
}

/** Letters typed on an item go into the menu's text field, or to the next item that starts so. */
export function typeInMenu(menu: HTMLElement, event: KeyboardEvent): void {
  const { key } = event;
  if (event.defaultPrevented || isChord(event)) return;
  if ((key.length !== 1 || key === ' ') && key !== 'Backspace') return;
  const items = stopsOf(menu);
  const current = items.indexOf(document.activeElement as HTMLElement);
  if (current < 0) return;
  const field = menu.querySelector<HTMLElement>(textField);
  if (field) {
    field.focus();
    return;
  }
  [...items.slice(current + 1), ...items.slice(0, current)]
    .find((item) => item.textContent.trim().toLowerCase().startsWith(key.toLowerCase()))
    ?.focus();
}
