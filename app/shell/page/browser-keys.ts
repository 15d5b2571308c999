import { getShortcutKey } from '../../shared/shortcut-key';

type Key = Pick<
  KeyboardEvent,
  'key' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'getModifierState'
>;

/**
 * The shortcuts with Control or Command that also work in application windows. All others are functions of the browser,
 * and are disabled.
 */
const KEPT_LETTERS = new Set([
  'A',
  'C',
  'V',
  'X',
  'Y',
  'Z',
  'shift+V',
  'shift+Z',
  'W',
  'shift+W',
  'Q',
  '0',
]);
const KEPT_LETTERS_ON_MAC = new Set(['H', 'M', ',', '`', 'alt+H']);

/** The keys that open the browser's menu or toolbars if they are pressed with Alt. */
const BROWSER_LETTERS = new Set(['D', 'E', 'F', 'shift+A', 'shift+B', 'shift+I', 'shift+T']);

const INSPECTION = new Set(['F12', 'shift+C', 'shift+I', 'shift+J']);

export function isReloadShortcut(event: Key): boolean {
  return event.key === 'F5' || ((event.ctrlKey || event.metaKey) && getShortcutKey(event) === 'R');
}

export function isPrintShortcut(event: Key): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  return (ctrlKey || metaKey) && !altKey && !shiftKey && getShortcutKey(event) === 'P';
}

/** Returns whether a key triggers a function of the browser that an application window shouldn't have. */
export function isBrowserShortcut(event: Key, isMac: boolean, hasDeveloperTools: boolean): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  const name = `${altKey ? 'alt+' : ''}${shiftKey ? 'shift+' : ''}${getShortcutKey(event)}`;
  if (hasDeveloperTools && INSPECTION.has(name)) return false;
  // Disables all function keys except F11 (full screen), Shift+F10 (context menu) and Alt+F4 (close window).
  if (/^F\d+$/.test(key)) return !['F11', 'shift+F10', 'alt+F4'].includes(name);
  if (event.getModifierState('AltGraph')) return false;
  // Treats Shift+Escape as a browser shortcut to suppress, because it opens the browser's task manager.
  if (key === 'Escape') return shiftKey;

  const hasShortcutModifier = isMac ? metaKey && !ctrlKey : ctrlKey;
  if (hasShortcutModifier) {
    const isNamedKey = [...key].length > 1;
    if (isNamedKey) return key === 'Delete' && shiftKey;
    const isKept = KEPT_LETTERS.has(name) || (isMac && KEPT_LETTERS_ON_MAC.has(name));
    return !isKept;
  }
  if (!altKey || isMac) return false;
  const nameWithoutAlt = name.slice('alt+'.length);
  return key === 'Home' || BROWSER_LETTERS.has(nameWithoutAlt);
}
