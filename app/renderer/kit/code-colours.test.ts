/*
 * Checks which text a code cache drops once it holds more than 50.
 */
import { expect, it, vi } from 'vitest';
import { createCodeCache } from './code-colours';

it('colours again only what was used longest ago', () => {
  const colour = vi.fn(() => []);
  const cache = createCodeCache(colour);
  for (let index = 0; index < 50; index++) cache.highlight(`${index}`, 'ts');
  // Finding a held text moves it to the end of the list, so '1' is now the oldest.
  cache.highlight('0', 'ts');
  expect(colour).toHaveBeenCalledTimes(50);

  cache.highlight('0', 'js');
  expect(colour).toHaveBeenCalledTimes(51);
  expect(cache.find('0', 'ts')).toBeDefined();
  expect(cache.find('1', 'ts')).toBeUndefined();
});
