/*
 * Checks the short texts shown for background work: elapsed times, subagent roles, activity counts
 * and log rows.
 */
import { expect, it } from 'vitest';
import { cleanSubagentRole, formatActivityElapsed } from './activity-texts';
import { splitLogIntoRows } from './log-rows';
import { sidePanelActivityLabel } from './side-panel-activity-label';

// A smaller unit of zero is left out, seconds disappear from one hour on (3725 seconds are 1h 2m
// 5s), and negative times count as zero.
it.each([
  [0, '0s'],
  [61, '1m 1s'],
  [120, '2m'],
  [3600, '1h'],
  [3725, '1h 2m'],
  [-5, '0s'],
])('formats an elapsed time of %i seconds as %s', (seconds, text) => {
  expect(formatActivityElapsed(seconds * 1000)).toBe(text);
});

// The prefix needs a space or hyphen in the middle, so "readonly" stays, while "read only" is
// removed entirely and leaves the fallback.
it.each([
  ['read-only reviewer', 'reviewer'],
  ['Response Only tester', 'tester'],
  ['readonly', 'readonly'],
  ['read only', 'Subagent'],
  [null, 'Subagent'],
])('a subagent with the role "%s" is shown as "%s"', (role, shown) =>
  expect(cleanSubagentRole(role)).toBe(shown),
);

it('the side panel’s button says how many subagents and background tasks are running', () => {
  expect(sidePanelActivityLabel(1, 2)).toBe('1 Subagent working · 2 Background Tasks running');
  expect(sidePanelActivityLabel(0, 1)).toBe('1 Background Task running');
  expect(sidePanelActivityLabel(0, 0)).toBe('');
});

it('the log of a background task is split into short rows, without terminal codes and overwritten text', () => {
  // With rows of five characters, "abcdefg" takes two. The empty line is kept, but the final line
  // break adds no row.
  expect(splitLogIntoRows('\x1b[32mok\x1b[0m\r\n10%\r100%\n\nabcdefg\n', 5)).toEqual([
    'ok',
    '100%',
    '',
    'abcde',
    'fg',
  ]);
});
