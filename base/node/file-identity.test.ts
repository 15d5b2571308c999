/*
 * Tests path containment for the root `/shop`: the root itself counts as inside, while
 * `/shopping`, which merely shares its beginning, doesn't.
 */
import { expect, it } from 'vitest';
import { isPathInsideRoot } from './file-identity';

it.each([
  ['/shop', true],
  ['/shop/src/a.ts', true],
  ['/shop/..notes/a.ts', true],
  ['/shopping', false],
  ['/other', false],
  ['/', false],
])('tells whether %s lies in /shop', (path, isInside) => {
  expect(isPathInsideRoot('/shop', path)).toBe(isInside);
});
