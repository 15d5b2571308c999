/*
 * Checks how texts are shortened to initials, and pins the hash, hue and gradient of three sample
 * texts.
 */
import { expect, it } from 'vitest';
import { avatarColorStyle, initialsOf } from './avatar-look';
import { projectGradientForName } from './project-gradient';
import { textHash } from './text-hash';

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
])('shortens %j to %j', (text, initials) => {
  expect(initialsOf(text)).toBe(initials);
});

// Its hash is the lowest number there is, whose magnitude 32 bits can't hold.
const lowest = 'polygenelubricants';

it('gives each text one colour and one gradient', () => {
  expect(textHash('abc')).toBe(96354);
  // 2³¹ is one more than the largest signed 32-bit integer, so converting the result with a
  // bitwise operator would make it negative again.
  expect(textHash(lowest)).toBe(2 ** 31);
  const looks = ['abc', '', lowest].map((seed) => [
    Number(/hsl\((\d+)/.exec(avatarColorStyle(seed).color)?.[1]),
    projectGradientForName(seed),
  ]);
  // Each pair holds the hue found in the colour and the gradient.
  expect(looks).toEqual([
    [275, 1],
    [210, 1],
    [210, 3],
  ]);
});
