/*
 * Pins the text for each status number, including numbers outside the enums such as -1.
 */
import { expect, test } from 'vitest';
import { backendSessionPhase, lifecycleStatus } from './runtime-status-texts';

test('the status numbers of the agent runtime are converted to status names', () => {
  expect([-1, 0, 1, 2, 3, 4].map(lifecycleStatus)).toEqual([
    'starting',
    'starting',
    'starting',
    'ready',
    'stopping',
    'starting',
  ]);
  // The numbers -1, 0, 1 and 10 all reach the default case; 2 to 9 have their own texts.
  expect([-1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map(backendSessionPhase).join(' ')).toBe(
    'unconfigured unconfigured unconfigured authenticating connecting registering ready ' +
      'reconnecting auth_required unavailable stopping unconfigured',
  );
});
