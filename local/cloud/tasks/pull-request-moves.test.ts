/*
 * Checks the rules for moving tasks as a table of current state, state at the last move and
 * expected column, where null means that the task stays.
 */
import { expect, it } from 'vitest';
import { getTaskStatusForPullRequest } from './pull-request-moves';

it.each([
  ['open', null, 'review'],
  ['open', 'open', null],
  ['closed', null, null],
  ['closed', 'open', null],
  ['merged', null, 'done'],
  ['merged', 'open', 'done'],
  ['merged', 'merged', null],
  ['open', 'merged', null],
] as const)(
  'for a pull request that is %s and was %s at the last update, getTaskStatusForPullRequest returns %s',
  (state, before, to) => {
    expect(getTaskStatusForPullRequest(state, before)).toBe(to);
  },
);
