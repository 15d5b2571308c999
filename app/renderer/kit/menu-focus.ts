/**
 * Matches the elements of a menu that the arrow keys can reach. Disabled items can't have the focus, so the wrapper
 * that explains why they are disabled is matched instead. Additional buttons in an item's row aren't matched.
 */
const stops = [
  ':is(.u-picker-item, [role^="menuitem"]):not(:disabled, [data-disabled], .u-picker-row > .button)',
  '.disabled-control-hint[data-active="true"]:has(:disabled, [data-disabled])',
].join();

export const textField = 'input:is([type="text"], [type="search"], :not([type]))';

/** Matches single-line text fields, multi-line text fields, and editable elements. */
export const anyTextField = `textarea, [contenteditable="true"], ${textField}`;

/** Matches controls in which the arrow keys already have a meaning, such as sliders. */
const ownsArrows = [
  'textarea, select, [contenteditable="true"]',
  '[role="slider"], [role="spinbutton"], [role="radio"], [role="tab"]',
  'input:not([type="text"], [type="search"], [type="checkbox"], :not([type]))',
].join();

const findItems = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLElement>(stops)];

const hasModifier = ({ ctrlKey, metaKey, altKey }: KeyboardEvent) => ctrlKey || metaKey || altKey;

/** Returns the index of the item that has the focus, or whose row contains the focused button. */
const focusedIndex = (items: HTMLElement[]) =>
  items.findIndex((item) =>
    (item.closest('.u-picker-row') ?? item).contains(document.activeElement),
  );

function nextIndex(key: string, current: number, lastIndex: number): number | null {
  if (key === 'ArrowDown') return current === lastIndex ? 0 : current + 1;
  if (key === 'ArrowUp') return current <= 0 ? lastIndex : current - 1;
  const isInText = document.activeElement?.matches(textField);
  if (key === 'Home' && !isInText) return 0;
  if (key === 'End' && !isInText) return lastIndex;
  return null;
}

/** Handles the arrow keys, Home and End in an open menu by focusing another item. */
export function handleMenuNavigation(menu: HTMLElement, event: KeyboardEvent): void {
  if (event.defaultPrevented || event.shiftKey || hasModifier(event)) return;
  if (document.activeElement?.matches(ownsArrows)) return;
  const items = findItems(menu);
  const newIndex = nextIndex(event.key, focusedIndex(items), items.length - 1);
  if (newIndex === null || items.length === 0) return;
  event.preventDefault();
  items[newIndex]?.focus();
}

/**
 * Handles typing while a menu item has the focus. Moves the text to the menu's search field if there is one. Otherwise
 * focuses the next item that starts with the typed letter.
 */
export function handleMenuTyping(menu: HTMLElement, event: KeyboardEvent): void {
  const { key } = event;
  if (event.defaultPrevented || hasModifier(event)) return;
  const isCharacter = key.length === 1 && key !== ' ';
  if (!isCharacter && key !== 'Backspace') return;
  const items = findItems(menu);
  const current = items.indexOf(document.activeElement as HTMLElement);
  if (current < 0) return;

  const searchField = menu.querySelector<HTMLElement>(textField);
  if (searchField) {
    searchField.focus();
    return;
  }
  const otherItems = [...items.slice(current + 1), ...items.slice(0, current)];
  const nextItem = otherItems.find((item) =>
    item.textContent.trim().toLowerCase().startsWith(key.toLowerCase()),
  );
  nextItem?.focus();
}
