import { expect, it } from 'vitest';
import { type CompletedCall, RepeatedStepCounter } from './repeated-steps';

const call = (name: string, output = 'same', isWaiting = false): CompletedCall => ({
  name,
  input: {},
  output,
  isWaiting,
});

/** After how many steps there is an end; the steps are repeated in turn. */
function stepsUntilEnd(...steps: CompletedCall[][]): number {
  const repeated = new RepeatedStepCounter();
  for (let count = 1; count <= 100; count++) {
    try {
      repeated.note(steps[count % steps.length] ?? []);
    } catch {
      return count;
    }
  }
  return Number.POSITIVE_INFINITY;
}

it.each([
  ['the same call', [[call('look')]], 20],
  ['the same calls side by side', [[call('look'), call('search')]], 20],
  ['a call that brings something new', [[call('look', '1')], [call('look', '2')]], Infinity],
  ['waiting', [[call('wait', 'running', true)]], Infinity],
  ['a look after each wait', [[call('look')], [call('wait', 'running', true)]], Infinity],
])('%s', (_, steps, end) => expect(stepsUntilEnd(...steps)).toBe(end));
