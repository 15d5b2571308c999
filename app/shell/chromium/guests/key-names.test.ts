import { expect, it } from 'vitest';
import { findKeyByName } from './key-names';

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
  'findKeyByName converts "%s" to the KeyboardEvent key "%s" (code "%s", key code %i)',
  (name, key, code, keyCode) => {
    expect(findKeyByName(name)).toEqual({ key, code, keyCode });
  },
);
