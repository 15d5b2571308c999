/*
 * Runs sample names through each branch of the conversion: aliases, arrows with and without their
 * prefix, letters, digits, function keys, and the fallback for other characters.
 */
import { expect, it } from 'vitest';
import { getKeyboardKey } from './key-names';

it.each([
  ['Up', 'ArrowUp', 'ArrowUp', 38],
  ['ArrowLeft', 'ArrowLeft', 'ArrowLeft', 37],
  ['Return', 'Enter', 'Enter', 13],
  ['Esc', 'Escape', 'Escape', 27],
  ['Space', ' ', 'Space', 32],
  ['A', 'a', 'KeyA', 65],
  ['7', '7', 'Digit7', 55],
  ['F12', 'F12', 'F12', 123],
  ['é', 'é', '', 0],
])(
  'getKeyboardKey converts "%s" to the KeyboardEvent key "%s" (code "%s", key code %i)',
  (name, key, code, keyCode) => {
    expect(getKeyboardKey(name)).toEqual({ key, code, keyCode });
  },
);
