/*
 * Tests how key presses are recorded, matched and stored as shortcuts. Most tests build a
 * synthetic keydown event with `press` and pass it to `matchKeyboardShortcut`, with the platform
 * as an explicit argument. Where no shortcuts are passed, they are read from localStorage, so the
 * defaults apply as long as nothing is stored there.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import {
  DEFAULT_KEYBOARD_SHORTCUTS,
  KEYBOARD_SHORTCUTS_CHANGED_EVENT,
  type KeyboardShortcuts,
  matchKeyboardShortcut,
  readKeyboardShortcuts,
  saveKeyboardShortcuts,
  shortcutFromKeyEvent,
} from './keyboard-shortcuts';

// Stored shortcuts would replace the defaults in later tests, and a field that still has the focus
// would block shortcuts there.
afterEach(() => {
  localStorage.clear();
  document.body.replaceChildren();
});

/**
 * The last part is the key and the parts before it are modifiers: 'Ctrl-Shift-L' gives the key 'L'
 * with `ctrlKey` and `shiftKey` set. `more` comes last, so it can override these values.
 */
const press = (keys: string, more: KeyboardEventInit = {}) => {
  const parts = keys.split('-');
  return new KeyboardEvent('keydown', {
    key: parts.at(-1),
    ctrlKey: parts.includes('Ctrl'),
    metaKey: parts.includes('Cmd'),
    altKey: parts.includes('Alt'),
    shiftKey: parts.includes('Shift'),
    ...more,
  });
};

// Modifiers must match exactly, so Cmd-Ctrl-m on a Mac and Ctrl-l without Shift find nothing. The
// composer shortcut needs Control on both platforms, while dictation follows the primary key.
it.each([
  ['Cmd-m', true, 'dictation'],
  ['Ctrl-m', false, 'dictation'],
  ['Cmd-m', false, null],
  ['Ctrl-m', true, null],
  ['Cmd-Ctrl-m', true, null],
  ['Ctrl-Shift-L', true, 'composer'],
  ['Ctrl-Shift-L', false, 'composer'],
  ['Ctrl-l', false, null],
])('the keys %s trigger this shortcut (on a Mac: %s): %s', (keys, isMac, name) => {
  expect(matchKeyboardShortcut(press(keys), isMac)).toBe(name);
});

it('keyboard shortcuts ignore repeated events of a held key, and events that were already handled', () => {
  expect(matchKeyboardShortcut(press('Ctrl-m', { repeat: true }), false)).toBeNull();
  // Without `cancelable`, `preventDefault` would have no effect and the event would still count as
  // unhandled.
  const taken = press('Ctrl-m', { cancelable: true });
  taken.preventDefault();
  expect(matchKeyboardShortcut(taken, false)).toBeNull();
});

it('uses Control as the primary key where there is no Command key', () => {
  const recorded = shortcutFromKeyEvent(press('Ctrl-Shift-L'), false);
  expect(recorded).toEqual({ modifiers: ['primary', 'shift'], key: 'L' });
  // The cast is needed because the recorded shortcut can be null, as it is for the lone Shift key
  // below.
  const shortcuts = { ...DEFAULT_KEYBOARD_SHORTCUTS, composer: recorded } as KeyboardShortcuts;
  expect(matchKeyboardShortcut(press('Ctrl-Shift-L'), false, shortcuts)).toBe('composer');
  expect(shortcutFromKeyEvent(press('Shift'), false)).toBeNull();
});

it('recognizes shortcuts on a keyboard without Latin letters, also those that were saved with its own letters', () => {
  // The event types a Cyrillic letter, but its key code is that of the M key, so it's recorded as
  // "M".
  const pressed = press('Ctrl-ь', { keyCode: 77 });
  expect(matchKeyboardShortcut(pressed, false)).toBe('dictation');
  expect(shortcutFromKeyEvent(pressed, false)).toEqual(DEFAULT_KEYBOARD_SHORTCUTS.dictation);
  // The saved letter is a capital because key labels are compared in upper case.
  const dictation = { modifiers: ['primary' as const], key: 'Ь' };
  const saved = { ...DEFAULT_KEYBOARD_SHORTCUTS, dictation };
  expect(matchKeyboardShortcut(pressed, false, saved)).toBe('dictation');
});

describe('while a field has the focus', () => {
  // Binds dictation to a bare key, or to a key with Shift, which are the combinations that can
  // also type text.
  const withKey = (key: string, modifiers: 'shift'[] = []): KeyboardShortcuts => ({
    ...DEFAULT_KEYBOARD_SHORTCUTS,
    dictation: { modifiers, key },
  });
  // The `tabindex` lets the div receive the focus, which the matcher looks up through
  // `document.activeElement`.
  const fields = [
    ['a text area', '<textarea></textarea>'],
    ['a search field', '<input type="search">'],
    ['an editor', '<div contenteditable="true" tabindex="0"></div>'],
  ];

  it.each(fields)('keys that type or edit text trigger no shortcuts in %s', (_, html) => {
    document.body.innerHTML = html;
    (document.body.firstElementChild as HTMLElement).focus();
    expect(matchKeyboardShortcut(press('e'), false, withKey('E'))).toBeNull();
    expect(matchKeyboardShortcut(press('Shift-E'), false, withKey('E', ['shift']))).toBeNull();
    expect(matchKeyboardShortcut(press('Backspace'), false, withKey('Backspace'))).toBeNull();
    // F5 types nothing, and Ctrl-m has a modifier other than Shift, so both still work in the
    // field.
    expect(matchKeyboardShortcut(press('F5'), false, withKey('F5'))).toBe('dictation');
    expect(matchKeyboardShortcut(press('Ctrl-m'), false)).toBe('dictation');
  });

  it('accepts all shortcuts if the field is a checkbox', () => {
    document.body.innerHTML = '<input type="checkbox">';
    (document.body.firstElementChild as HTMLElement).focus();
    expect(matchKeyboardShortcut(press('e'), false, withKey('E'))).toBe('dictation');
  });
});

it('uses the default for each stored shortcut that can’t be read', () => {
  // "alt" is a known modifier and "hyper" isn't, so only the composer shortcut falls back to its
  // default.
  const dictation = { modifiers: ['alt'], key: 'D' };
  const stored = { dictation, composer: { modifiers: ['hyper'], key: 'L' } };
  localStorage.setItem('vostrel_keyboard_shortcuts', JSON.stringify(stored));
  expect(readKeyboardShortcuts()).toEqual({ ...DEFAULT_KEYBOARD_SHORTCUTS, dictation });
  // This isn't valid JSON, so both shortcuts fall back.
  localStorage.setItem('vostrel_keyboard_shortcuts', '{');
  expect(readKeyboardShortcuts()).toEqual(DEFAULT_KEYBOARD_SHORTCUTS);
});

it('dispatches an event when the shortcuts change', () => {
  const listener = vi.fn();
  window.addEventListener(KEYBOARD_SHORTCUTS_CHANGED_EVENT, listener, { once: true });
  const composer = { modifiers: ['alt' as const], key: 'K' };
  saveKeyboardShortcuts({ ...DEFAULT_KEYBOARD_SHORTCUTS, composer });
  expect(listener).toHaveBeenCalledOnce();
  expect(readKeyboardShortcuts().composer).toEqual(composer);
});
