/*
 * Covers results that are dropped, reworded or kept. Code 1 means "no matches" for a search
 * command, even with a quoted "|" in its pattern, but not for a search piped into another command.
 */
import { expect, it } from 'vitest';
import { toolCallSummaryMeta } from './tool-call-summary-meta';

it.each([
  ['0 matches', 'Search', '', 'no matches', undefined],
  ['0 files (0 lines)', 'Read', '', 'nothing found', undefined],
  ['1,400 lines', 'Read', '', '', undefined],
  ['14 files', 'Edit', '', '14 files', undefined],
  ['exit = 0', 'Run', 'ls', '', undefined],
  ['exit=1', 'Run', `/usr/bin/rg 'a|b' src`, 'no matches', 'Exit code 1'],
  ['exit=1', 'Run', `bash -c "git grep x"`, 'no matches', 'Exit code 1'],
  ['exit=1', 'Run', 'rg a | head', 'ended with an error', 'Exit code 1'],
  ['exit=2', 'Run', 'rg a', 'ended with an error', 'Exit code 2'],
  [' +12 -3 ', 'Edit', '', '+12 -3', undefined],
])('describes the result %j of "%s %s" as %j', (summary, verb, command, label, title) => {
  // The table lists the verb first to suit the test's title, whereas the function takes the
  // command first.
  expect(toolCallSummaryMeta(summary, command, verb)).toEqual({ label, ...(title && { title }) });
});
