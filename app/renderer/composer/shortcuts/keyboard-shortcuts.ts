/*
 * Stores the user's keyboard shortcuts and finds the one that a key press triggers. Recording and
 * matching turn a press into the same key labels, so a shortcut made by `shortcutFromKeyEvent` can
 * be saved and later compared with new presses. Matching reads the stored shortcuts for each event
 * unless the caller passes them, and stored bindings are checked before use. A successful save
 * dispatches an event on the window, so that other code can read the shortcuts again.
 */
import { isRecord } from '../../../../base/common/is-record';
import { getShortcutKey } from '../../../shared/shortcut-key';
import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  type WindowStorage,
} from '../../services/navigation/window-storage';

/** The modifier keys of shortcuts. "primary" is the Command key on a Mac and the Control key elsewhere. */
const MODIFIERS = ['primary', 'control', 'alt', 'shift'] as const;
export type ShortcutModifier = (typeof MODIFIERS)[number];

export interface KeyboardShortcutBinding {
  modifiers: ShortcutModifier[];
  /** The key's label, such as "M", "Esc" or "↑". */
  key: string;
}

export interface KeyboardShortcuts {
  dictation: KeyboardShortcutBinding;
  composer: KeyboardShortcutBinding;
}

type ShortcutName = keyof KeyboardShortcuts;
type KeyPress = Pick<
  KeyboardEvent,
  'key' | 'keyCode' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'
>;

/**
 * The composer shortcut uses "control" instead of "primary", so it's Control+Shift+L on a Mac,
 * too.
 */
export const DEFAULT_KEYBOARD_SHORTCUTS: KeyboardShortcuts = {
  dictation: { modifiers: ['primary'], key: 'M' },
  composer: { modifiers: ['control', 'shift'], key: 'L' },
};

/** All shortcuts. If two of them have the same keys, the first one in this list applies. */
const SHORTCUT_NAMES: readonly ShortcutName[] = ['dictation', 'composer'];
const STORAGE_KEY = 'vostrel_keyboard_shortcuts';
export const KEYBOARD_SHORTCUTS_CHANGED_EVENT = 'vostrel:keyboard-shortcuts-changed';

const KEY_LABELS: Readonly<Record<string, string>> = {
  ' ': 'Space',
  Escape: 'Esc',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
};

/**
 * Upper case makes the label independent of Shift and Caps Lock: "m" and "M" both give "M". Longer
 * names without an entry in the table, such as "F5", stay as they are.
 */
export const shortcutKeyLabel = (key: string): string =>
  KEY_LABELS[key] ?? (key.length === 1 ? key.toUpperCase() : key);

const isModifier = (value: unknown): value is ShortcutModifier =>
  MODIFIERS.some((modifier) => modifier === value);

/**
 * An empty list of modifiers is valid, because a shortcut can be a single key. An empty key isn't.
 */
const isKeyboardShortcutBinding = (value: unknown): value is KeyboardShortcutBinding =>
  isRecord(value) &&
  typeof value.key === 'string' &&
  value.key !== '' &&
  Array.isArray(value.modifiers) &&
  value.modifiers.every(isModifier);

/**
 * Checks each binding on its own, so one unreadable entry doesn't reset the other shortcut.
 */
export function readKeyboardShortcuts(
  storage: WindowStorage | null = getWindowStorage('localStorage'),
): KeyboardShortcuts {
  const stored = parseStoredRecord(readStoredText(storage, STORAGE_KEY));
  const readBinding = (name: ShortcutName) => {
    const binding = stored?.[name];
    return isKeyboardShortcutBinding(binding) ? binding : DEFAULT_KEYBOARD_SHORTCUTS[name];
  };
  return { dictation: readBinding('dictation'), composer: readBinding('composer') };
}

/**
 * Dispatches the event only after the write, so that listeners read the new values. If the storage
 * throws, for example because it's full, the old shortcuts stay and no event follows.
 */
export function saveKeyboardShortcuts(shortcuts: KeyboardShortcuts): void {
  try {
    window.localStorage.setItem(STORAGE_KEY, JSON.stringify(shortcuts));
  } catch {
    return;
  }
  window.dispatchEvent(new Event(KEYBOARD_SHORTCUTS_CHANGED_EVENT));
}

/** Converts a key press to a shortcut. Returns null if only modifier keys are pressed. */
export function shortcutFromKeyEvent(
  press: KeyPress,
  isMac: boolean,
): KeyboardShortcutBinding | null {
  if (['Meta', 'Control', 'Alt', 'Shift'].includes(press.key)) return null;
  // Elsewhere than on a Mac, Control counts as "primary" and never as "control", so one key isn't
  // recorded as two modifiers.
  const held: Record<ShortcutModifier, boolean> = {
    primary: isMac ? press.metaKey : press.ctrlKey,
    control: isMac && press.ctrlKey,
    alt: press.altKey,
    shift: press.shiftKey,
  };
  // Filtering the fixed list gives the modifiers the same order, whichever was pressed first.
  return {
    modifiers: MODIFIERS.filter((modifier) => held[modifier]),
    key: shortcutKeyLabel(getShortcutKey(press)),
  };
}

function shortcutMatchesEvent(
  { modifiers, key }: KeyboardShortcutBinding,
  press: KeyPress,
  isMac: boolean,
): boolean {
  // Each modifier must be held exactly if it's required. For Control+Shift+L on Windows, `ctrlKey`
  // and `shiftKey` must be true, and `metaKey` and `altKey` false.
  const requires = (modifier: ShortcutModifier) => modifiers.includes(modifier);
  return (
    // Compares the character that the key types, too, because earlier versions saved that one.
    [getShortcutKey(press), press.key].some((pressed) => shortcutKeyLabel(pressed) === key) &&
    press.metaKey === (isMac && requires('primary')) &&
    press.ctrlKey === (requires('control') || (!isMac && requires('primary'))) &&
    press.altKey === requires('alt') &&
    press.shiftKey === requires('shift')
  );
}

/**
 * Other input types count as text fields, including "date" and "number", which also react to typed
 * keys.
 */
const NON_TEXT_INPUT_TYPES = /^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/;

/**
 * `closest` also finds an editable ancestor, because the focused element can lie inside an editor.
 */
function isTextField(element: Element | null): boolean {
  if (element instanceof HTMLInputElement) return !NON_TEXT_INPUT_TYPES.test(element.type);
  return (
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLElement &&
      element.closest('[contenteditable]:not([contenteditable="false"])') !== null)
  );
}

/** Whether a shortcut also works in text fields. This requires a function key, or a modifier key other than Shift. */
const worksWhileTyping = ({ modifiers, key }: KeyboardShortcutBinding) =>
  modifiers.some((modifier) => modifier !== 'shift') || /^F\d+$/.test(key);

export function matchKeyboardShortcut(
  press: KeyboardEvent,
  isMac: boolean,
  shortcuts: KeyboardShortcuts = readKeyboardShortcuts(),
): ShortcutName | null {
  // A held key repeats its keydown event and would trigger the shortcut again and again. A
  // prevented event was already handled elsewhere.
  if (press.repeat || press.defaultPrevented) return null;
  const isTyping = isTextField(document.activeElement);
  const matches = (name: ShortcutName) =>
    (!isTyping || worksWhileTyping(shortcuts[name])) &&
    shortcutMatchesEvent(shortcuts[name], press, isMac);
  return SHORTCUT_NAMES.find(matches) ?? null;
}
