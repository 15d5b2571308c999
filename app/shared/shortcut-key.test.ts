/*
 * Runs getShortcutKey on single key presses from several keyboard layouts and compares each result
 * with the expected key.
 */
import { expect, it } from 'vitest';
import { getShortcutKey } from './shortcut-key';

// Code 188 turns a typed letter into a comma, so "б" becomes "," while "<" stays as it is.
it.each([
  ['English', 'w', 87, 'W'],
  ['English', '<', 188, '<'],
  ['English', 'ArrowUp', 38, 'ArrowUp'],
  ['Russian', 'ц', 87, 'W'],
  ['Russian', 'б', 188, ','],
  ['Greek', 'ς', 87, 'W'],
  ['Hebrew', "'", 87, 'W'],
  ['Arabic', 'و', 188, ','],
  ['AZERTY', 'z', 90, 'Z'],
  ['AZERTY', ',', 188, ','],
  ['AZERTY', '&', 49, '1'],
  ['Dvorak', ',', 188, ','],
  ['Dvorak', 'w', 87, 'W'],
])(
  'on a keyboard with the layout %s, a press of %s (code %i) is the shortcut key %s',
  (_, key, keyCode, expected) => {
    expect(getShortcutKey({ key, keyCode })).toBe(expected);
  },
);
