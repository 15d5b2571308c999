/*
 * Feeds a cycle of steps to one RepeatedStepCounter and checks at which step it throws, if at all.
 */
import { expect, it } from 'vitest';
import { type CompletedCall, RepeatedStepCounter } from './repeated-steps';

const call = (name: string, output = 'same', isWaiting = false): CompletedCall => ({
  name,
  input: {},
  output,
  isWaiting,
});

function stepsUntilEnd(...steps: CompletedCall[][]): number {
  const repeated = new RepeatedStepCounter();
  // The limit is 20 repetitions in a row, so a cycle that survives 100 steps counts as endless.
  for (let count = 1; count <= 100; count++) {
    try {
      repeated.note(steps[count % steps.length] ?? []);
    } catch {
      return count;
    }
  }
  return Number.POSITIVE_INFINITY;
}

// A step that waits clears the remembered step, so the next look counts as 1 again. Outputs that
// alternate between 1 and 2 never match the step before.
it.each([
  ['the same call', [[call('look')]], 20],
  ['the same calls in parallel', [[call('look'), call('search')]], 20],
  ['a call with changing results', [[call('look', '1')], [call('look', '2')]], Infinity],
  ['a call that waits', [[call('wait', 'running', true)]], Infinity],
  ['the same call after each wait', [[call('look')], [call('wait', 'running', true)]], Infinity],
])('a turn is ended only if the same calls keep returning the same results: %s', (_, steps, end) =>
  expect(stepsUntilEnd(...steps)).toBe(end),
);
