/*
 * Checks the pure functions that decide which workspaces stay in memory. Lists are built through
 * hearOfWorkspace itself and compared as joined ids, so both membership and order count.
 */
import { expect, it } from 'vitest';
import type { BrowserWorkspaceStateSnapshot } from '../../../../features/browser-workspace/contract/browser-workspace';
import {
  type HeldWorkspace,
  hearOfWorkspace,
  releaseSilentWorkspaces,
  SILENT_MS,
  workspacesWithGuests,
} from './held-workspaces';

const snapshot = (workspaceId: string, revision = 1, visible = true) =>
  ({ workspaceId, revision, visible }) as BrowserWorkspaceStateSnapshot;
const joinIds = (held: readonly HeldWorkspace[]) =>
  held.map(({ workspace }) => workspace.workspaceId).join('');
/**
 * The position of each letter serves as its time: 'abc' is heard at 0, 1 and 2, so earlier letters
 * have been silent for longer.
 */
const holdAll = (names: string) =>
  [...names].reduce<readonly HeldWorkspace[]>(
    (held, name, time) => hearOfWorkspace(held, snapshot(name), time),
    [],
  );

it('an outdated state of a browser workspace doesn’t replace a newer one', () => {
  const held = holdAll('abc');
  expect(joinIds(hearOfWorkspace(held, snapshot('a', 2), 9))).toBe('bca');
  expect(joinIds(hearOfWorkspace(held, snapshot('a', 2, false), 9))).toBe('bc');
  // The same array must come back, not an equal copy, because useHeldWorkspaces compares by
  // identity to see whether anything changed.
  expect(hearOfWorkspace(held, snapshot('a', 0, false), 9)).toBe(held);
  expect(hearOfWorkspace(held, snapshot('d', 1, false), 9)).toBe(held);
});

it.each([
  [
    'four workspaces in the background besides the one on screen',
    'abcde',
    'e',
    SILENT_MS * 2,
    'abcde',
  ],
  [
    'the four most recently active workspaces of more than four',
    'abcdefg',
    'a',
    SILENT_MS * 2,
    'adefg',
  ],
  [
    'recently active workspaces, even if there are more than four',
    'abcdef',
    null,
    SILENT_MS,
    'bcdef',
  ],
  ['all workspaces if none has been inactive for long', 'abcdef', null, SILENT_MS - 1, 'abcdef'],
  ['workspaces in which the user has entered text', 'abcdefg', null, SILENT_MS * 2, 'adefg', ['a']],
])(
  'if too many workspaces are in the background, the pages of %s keep running',
  (_what, names, current, now, kept, written: string[] = []) => {
    // With 'abcdefg' and 'a' on screen, six workspaces rest, two more than allowed, so the oldest
    // two, 'b' and 'c', go. At exactly SILENT_MS only 'a', heard at 0, is old enough, so one goes
    // although the surplus is two.
    expect(joinIds(releaseSilentWorkspaces(holdAll(names), current, now, written))).toBe(kept);
  },
);

it('the running workspaces include the one on screen, with its newest state', () => {
  const held = holdAll('ab');
  const revisions = (current: BrowserWorkspaceStateSnapshot) =>
    workspacesWithGuests(held, current).map(({ workspaceId, revision }) => workspaceId + revision);
  // The current workspace is added even when its snapshot says it isn't visible.
  expect(revisions(snapshot('c', 5, false))).toEqual(['a1', 'b1', 'c5']);
  expect(revisions(snapshot('a', 5))).toEqual(['a5', 'b1']);
  expect(revisions(snapshot('a', 0))).toEqual(['a1', 'b1']);
});
