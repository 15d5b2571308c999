/*
 * Checks the index and the spoken text that effortStep returns for a table of choices.
 */
import { expect, it } from 'vitest';
import { effortStep } from './effort-step';

const EFFORTS = ['low', 'medium', 'high'];

it.each([
  ['the usual effort', EFFORTS, undefined, 1, 'Medium'],
  ['the most', EFFORTS, 'high', 2, 'High · Max'],
  ['an effort that says so itself', [...EFFORTS, 'max'], 'max', 3, 'Max'],
  ['the only effort', ['medium'], undefined, 0, 'Medium'],
  ['an effort that was taken away', EFFORTS, 'tiny', 0, 'tiny'],
])('shows %s', (_case, reasoning_efforts, chosen, index, spoken) => {
  // The default is the same in each case, so an undefined choice means “medium”: index 1 among
  // three efforts, but 0 when it stands alone.
  const model = { reasoning_efforts, default_effort: 'medium' };
  expect(effortStep(model, chosen)).toMatchObject({ index, spoken });
});
