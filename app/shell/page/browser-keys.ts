type Key = Pick<
  KeyboardEvent,
  'key' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'getModifierState'
>;

/** With Control or Command: all that a letter does in an application's window by itself. */
const KEPT_LETTERS = new Set([
  'A',
  'C',
  'V',
  'X',
  'Y',
  'Z',
  'shift+V',
  'shift+Z',
  // Closes the window.
  'W',
  'shift+W',
  'Q',
  // Brings a window back that was enlarged before it was the application's.
  '0',
]);
const KEPT_LETTERS_ON_MAC = new Set(['H', 'M', ',', '`', 'alt+H']);

/** With Alt: the browser's own menu and its bars. */
const BROWSER_LETTERS = new Set(['D', 'E', 'F', 'shift+A', 'shift+B', 'shift+I', 'shift+T']);

const INSPECTION = new Set(['F12', 'shift+C', 'shift+I', 'shift+J']);

/** The letter by which shortcuts go, also where the keyboard writes no Latin ones. */
export function letterOf({ key, keyCode }: Key): string {
  return /[A-Z0-9]/.test(String.fromCharCode(keyCode)) ? String.fromCharCode(keyCode) : key;
}

export function isReload(event: Key): boolean {
  return event.key === 'F5' || ((event.ctrlKey || event.metaKey) && letterOf(event) === 'R');
}

export function isPrint(event: Key): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  return (ctrlKey || metaKey) && !altKey && !shiftKey && letterOf(event) === 'P';
}

/** Whether the key would show that the window is a browser's. */
export function isBrowserKey(event: Key, isMac: boolean, isInspected: boolean): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  const letter = letterOf(event);
  const name = `${altKey ? 'alt+' : ''}${shiftKey ? 'shift+' : ''}${letter}`;
  if (isInspected && INSPECTION.has(name)) return false;
  // The whole screen, the menu by keyboard, and the desktop's own way to close a window.
  if (/^F\d+$/.test(key)) return !['F11', 'shift+F10', 'alt+F4'].includes(name);
  if (event.getModifierState('AltGraph')) return false;
  // Lists what the browser runs.
  if (key === 'Escape') return shiftKey;
  if (isMac ? metaKey && !ctrlKey : ctrlKey) {
    if ([...key].length > 1) return key === 'Delete' && shiftKey;
    return !KEPT_LETTERS.has(name) && !(isMac && KEPT_LETTERS_ON_MAC.has(name));
  }
  return altKey && !isMac && (key === 'Home' || BROWSER_LETTERS.has(name.slice('alt+'.length)));
}
