/*
 * Checks the initials made from names and email addresses, and pins exact hashes, hues and
 * gradients, so that a change to the hashing that would alter existing looks is noticed.
 */
import { expect, it } from 'vitest';
import { avatarColorStyle, initialsOf } from './avatar-colors-and-initials';
import { hashText } from './hash-text';
import { projectGradientForName } from './project-gradient';

it.each([
  ['Ada Lovelace', 'AL'],
  ['  Grace   Brewster  Hopper ', 'GB'],
  ['ada.lovelace@example.com', 'AL'],
  ['ada_lovelace', 'AL'],
  ['ada', 'AD'],
  ['x', 'X'],
  ['Ada 🌸', 'A🌸'],
  ['🌸ada', '🌸A'],
  ['@example.com', ''],
  ['', ''],
])('shortens the name %j to the initials %j', (text, initials) => {
  expect(initialsOf(text)).toBe(initials);
});

// A text with the lowest possible 32-bit hash, -2³¹.
const lowest = 'polygenelubricants';

it('the same name always results in the same avatar color and project gradient', () => {
  expect(hashText('abc')).toBe(96354);
  expect(hashText(lowest)).toBe(2 ** 31);
  const looks = ['abc', '', lowest].map((seed) => [
    Number(/hsl\((\d+)/.exec(avatarColorStyle(seed).color)?.[1]),
    projectGradientForName(seed),
  ]);
  // There are eight hues. For abc, 96354 % 8 is 2, which selects 275. For the last text, 2³¹ % 8
  // is 0, which selects 210.
  expect(looks).toEqual([
    [275, 1],
    [210, 1],
    [210, 3],
  ]);
});
