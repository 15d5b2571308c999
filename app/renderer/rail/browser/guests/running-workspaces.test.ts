/*
 * Covers the list of running workspaces as plain data: how a new state is merged, which entries
 * are unloaded, and how the workspace on screen is added. Times are small numbers passed in by the
 * tests, so no clock has to be faked.
 */
import { expect, it } from 'vitest';
import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';
import {
  INACTIVE_AFTER_MS,
  includeVisibleWorkspace,
  type RunningWorkspace,
  unloadInactiveBrowserWorkspaces,
  updateRunningWorkspaces,
} from './running-workspaces';

const snapshot = (workspaceId: string, revision = 1, visible = true) =>
  ({ workspaceId, revision, visible }) as BrowserWorkspaceStateSnapshot;
const joinIds = (held: readonly RunningWorkspace[]) =>
  held.map(({ workspace }) => workspace.workspaceId).join('');
/**
 * Feeds the letters in one by one with their index as the time, which leaves the least recently
 * used workspace at the front.
 */
const holdAll = (names: string) =>
  [...names].reduce<readonly RunningWorkspace[]>(
    (held, name, time) => updateRunningWorkspaces(held, snapshot(name), time),
    [],
  );

it('an outdated state of a browser workspace doesn’t replace a newer one', () => {
  const held = holdAll('abc');
  // A newer visible state moves 'a' to the end, while the same revision with visible set to false
  // removes it.
  expect(joinIds(updateRunningWorkspaces(held, snapshot('a', 2), 9))).toBe('bca');
  expect(joinIds(updateRunningWorkspaces(held, snapshot('a', 2, false), 9))).toBe('bc');
  expect(updateRunningWorkspaces(held, snapshot('a', 0, false), 9)).toBe(held);
  // Hiding a workspace that isn't in the list changes nothing, so the identical array is expected.
  expect(updateRunningWorkspaces(held, snapshot('d', 1, false), 9)).toBe(held);
});

it.each([
  [
    'four workspaces in the background besides the one on screen',
    'abcde',
    'e',
    INACTIVE_AFTER_MS * 2,
    'abcde',
  ],
  [
    'the four most recently active workspaces of more than four',
    'abcdefg',
    'a',
    INACTIVE_AFTER_MS * 2,
    'adefg',
  ],
  [
    'recently active workspaces, even if there are more than four',
    'abcdef',
    null,
    INACTIVE_AFTER_MS,
    'bcdef',
  ],
  [
    'all workspaces if none has been inactive for long',
    'abcdef',
    null,
    INACTIVE_AFTER_MS - 1,
    'abcdef',
  ],
  [
    'workspaces in which the user has entered text',
    'abcdefg',
    null,
    INACTIVE_AFTER_MS * 2,
    'adefg',
    ['a'],
  ],
])(
  'when inactive browser workspaces are unloaded to free memory, the following stay loaded: %s',
  (_what, names, current, now, kept, written: string[] = []) => {
    // In the last case 'a' has entered text and doesn't count as removable. That leaves six, two
    // above the limit of four, so 'b' and 'c' are removed. One millisecond before
    // INACTIVE_AFTER_MS even the oldest entry, used at 0, is too recent to go.
    expect(joinIds(unloadInactiveBrowserWorkspaces(holdAll(names), current, now, written))).toBe(
      kept,
    );
  },
);

it('the list of running browser workspaces always contains the latest state of the workspace on screen', () => {
  const held = holdAll('ab');
  const revisions = (current: BrowserWorkspaceStateSnapshot) =>
    includeVisibleWorkspace(held, current).map(
      ({ workspaceId, revision }) => workspaceId + revision,
    );
  expect(revisions(snapshot('c', 5, false))).toEqual(['a1', 'b1', 'c5']);
  expect(revisions(snapshot('a', 5))).toEqual(['a5', 'b1']);
  // Revision 0 is older than the stored revision 1, so the stored state wins.
  expect(revisions(snapshot('a', 0))).toEqual(['a1', 'b1']);
});
