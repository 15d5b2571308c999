/*
 * Shows a small menu with editing commands in place of the browser's context menu. Each
 * `contextmenu` event that reaches the listener unhandled closes the previous menu, works out the
 * items for the clicked text and opens a new menu if there are any. The open menu takes keyboard
 * and pointer input through listeners on the window, while focus and selection stay in the
 * document. Choosing an item closes the menu before its command runs.
 */
import { addWindowListenerThatRunsLast } from './last-listener';

/**
 * The style of the menu, with the application's colors if the page defines them, otherwise with the system's.
 */
const STYLE = `
  :host {
    position: fixed; inset: auto; margin: 0; padding: 4px; border: 0; min-width: 160px;
    box-sizing: border-box; border-radius: var(--radius-lg, 10px); cursor: default;
    background: var(--popover, Canvas); color: var(--popover-foreground, CanvasText);
    box-shadow: var(--shadow-popover, 0 0 0 1px GrayText, 0 4px 16px rgb(0 0 0 / 25%));
    font: 13px/20px var(--font-sans, system-ui); user-select: none;
  }
  div { padding: 4px 8px; border-radius: var(--radius, 6px); }
  div[aria-disabled="true"] { opacity: 0.45; }
  div.current { background: var(--selected, SelectedItem); }
`;

interface MenuItem {
  label: string;
  isPossible: boolean;
  run: () => void;
}

const edit = (command: string) => document.execCommand(command);

const isTextField = (element: unknown): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLTextAreaElement ||
  // Excludes inputs without selectable text, such as checkboxes.
  (element instanceof HTMLInputElement &&
    /^(text|search|url|tel|email|password|number)$/.test(element.type));

/**
 * Returns the menu items for the text where the event occurred. The list is empty if there is nothing to edit
 * or copy.
 */
function getMenuItems(event: Event, paste: () => void): MenuItem[] {
  // The first entry of the path is the element that was really clicked, even inside an open shadow
  // root, where `event.target` would name only the host.
  const [target] = event.composedPath();
  let isEditable = target instanceof HTMLElement && target.isContentEditable;
  let isPassword = false;
  if (isTextField(target)) {
    isEditable = !target.readOnly && !target.disabled;
    isPassword = target.type === 'password';
  }
  const canCopy = document.getSelection()?.toString() !== '' && !isPassword;
  const copy = { label: 'Copy', isPossible: canCopy, run: () => edit('copy') };
  // In a read-only password field the list is empty, since nothing can be edited and copying is
  // ruled out.
  if (!isEditable) return canCopy ? [copy] : [];
  return [
    { label: 'Cut', isPossible: canCopy, run: () => edit('cut') },
    copy,
    { label: 'Paste', isPossible: true, run: paste },
    { label: 'Select all', isPossible: true, run: () => edit('selectAll') },
  ];
}

/**
 * Opens the menu and returns a function that closes it. The focus and the selection stay in the document,
 * since the menu's commands apply to them. The menu still handles all keys.
 */
function openMenu(items: MenuItem[], x: number, y: number): () => void {
  const host = document.createElement('div');
  // The document's selectors don't match anything in the shadow root, but its custom properties
  // are inherited, so the `var()` colors still work.
  const root = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet();
  style.replaceSync(STYLE);
  root.adoptedStyleSheets = [style];
  host.popover = 'manual';
  host.role = 'menu';
  // Never empty here: a list has either a possible "Copy" or the two items that are always
  // possible. So the modulo in `handleKey` never divides by zero.
  const enabledItems = items.filter(({ isPossible }) => isPossible);
  const rows = new Map<MenuItem, HTMLElement>();
  let current: MenuItem | undefined;

  const highlight = (item: MenuItem | undefined) => {
    current = item;
    for (const [each, row] of rows) row.classList.toggle('current', each === item);
  };
  const select = (item: MenuItem | undefined) => {
    // Closes first, so that the key and pointer listeners are gone when the command runs. Without
    // a highlighted item, Enter just closes the menu.
    close();
    item?.run();
  };
  for (const item of items) {
    const row = document.createElement('div');
    row.role = 'menuitem';
    row.textContent = item.label;
    row.ariaDisabled = String(!item.isPossible);
    row.addEventListener('pointermove', () => highlight(item.isPossible ? item : undefined));
    row.addEventListener('click', () => {
      if (item.isPossible) select(item);
    });
    rows.set(item, row);
    root.append(row);
  }
  // Canceling `mousedown` keeps the browser from moving the focus or clearing the selection that
  // the commands need. The rows' own `click` listeners still run, because the event reaches them
  // before the host.
  for (const name of ['mousedown', 'pointerup', 'mouseup', 'click', 'contextmenu']) {
    host.addEventListener(name, (event) => {
      event.stopPropagation();
      event.preventDefault();
    });
  }

  const listeners = new AbortController();
  const close = () => {
    listeners.abort();
    host.remove();
  };
  const closeFromOutside = (event: Event) => {
    // On the window, events from the rows have the host as their target, because the shadow root
    // hides its content.
    if (event.target !== host) close();
    else event.stopImmediatePropagation();
  };
  const handleKey = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    // With three enabled items, the down arrow goes from no item (-1) to 0, and from 2 back to 0.
    // The up arrow goes from no item or from 0 to the last one, through `at(-1)`.
    const index = current ? enabledItems.indexOf(current) : -1;
    if (event.key === 'ArrowDown') highlight(enabledItems[(index + 1) % enabledItems.length]);
    else if (event.key === 'ArrowUp') highlight(enabledItems.at(index < 0 ? -1 : index - 1));
    else if (event.key === 'Enter' || event.key === ' ') select(current);
    else if (event.key === 'Escape' || event.key === 'Tab') close();
  };
  const options = { capture: true, signal: listeners.signal };
  window.addEventListener('keydown', handleKey, options);
  window.addEventListener('pointerdown', closeFromOutside, options);
  window.addEventListener('wheel', closeFromOutside, { ...options, passive: true });
  window.addEventListener('resize', close, options);
  // Because it captures, this also notices when an element in the document loses the focus, not
  // only the window itself.
  window.addEventListener('blur', closeFromOutside, options);

  document.documentElement.append(host);
  host.showPopover();
  // The size can be measured only now, because a popover has no layout until it is shown.
  const { offsetWidth, offsetHeight } = host;
  // In a window 1100 pixels wide, a menu of 160 pixels opened at x = 1000 moves left to 940.
  // Vertically it flips instead: if 120 pixels don't fit below y = 700, its top is at 580.
  host.style.left = `${Math.max(0, Math.min(x, window.innerWidth - offsetWidth))}px`;
  host.style.top = `${y + offsetHeight > window.innerHeight ? Math.max(0, y - offsetHeight) : y}px`;
  return close;
}

/** Replaces the browser's context menu with one for editing text. Where there is no text, no menu opens. */
export function installEditMenu(paste: () => void): void {
  let close = () => {};
  addWindowListenerThatRunsLast('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    // Closing a menu that is already closed does nothing, so this needs no check.
    close();
    const items = getMenuItems(event, paste);
    if (items.length > 0) close = openMenu(items, event.clientX, event.clientY);
  });
}
