/*
 * Checks order, error handling and single use of clean-up functions in one scenario.
 */
import { expect, it } from 'vitest';
import { CleanUps } from './clean-ups';

it('CleanUps runs all functions once in reverse order, even if one of them throws an error', () => {
  const ended: string[] = [];
  const cleanUps = new CleanUps();
  cleanUps.add(
    () => ended.push('first'),
    () => {
      throw new Error('broken');
    },
  );
  cleanUps.add(() => ended.push('last'));
  expect(cleanUps.run).toThrow('broken');
  expect(ended).toEqual(['last', 'first']);
  // Doesn't throw again, because the first run emptied the list.
  cleanUps.run();
  expect(ended).toHaveLength(2);
});
