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
const namesOf = (held: readonly HeldWorkspace[]) =>
  held.map(({ workspace }) => workspace.workspaceId).join('');
const hearAll = (names: string) =>
  [...names].reduce<readonly HeldWorkspace[]>(
    (held, name, time) => hearOfWorkspace(held, snapshot(name), time),
    [],
  );

it('holds what is visible, and takes no news that are older than its own', () => {
  const held = hearAll('abc');
  expect(namesOf(hearOfWorkspace(held, snapshot('a', 2), 9))).toBe('bca');
  expect(namesOf(hearOfWorkspace(held, snapshot('a', 2, false), 9))).toBe('bc');
  expect(hearOfWorkspace(held, snapshot('a', 0, false), 9)).toBe(held);
  expect(hearOfWorkspace(held, snapshot('d', 1, false), 9)).toBe(held);
});

it.each([
  ['four besides the one on screen', 'abcde', 'e', SILENT_MS * 2, 'abcde'],
  ['the longest silent of more', 'abcdefg', 'a', SILENT_MS * 2, 'adefg'],
  ['those heard of lately', 'abcdef', null, SILENT_MS, 'bcdef'],
  ['all that are not silent for long', 'abcdef', null, SILENT_MS - 1, 'abcdef'],
  ['those in which the user has written', 'abcdefg', null, SILENT_MS * 2, 'adefg', ['a']],
])('keeps %s', (_what, names, current, now, kept, written: string[] = []) => {
  expect(namesOf(releaseSilentWorkspaces(hearAll(names), current, now, written))).toBe(kept);
});

it('always gives the chat on screen its pages, as they are by the newest word', () => {
  const held = hearAll('ab');
  const revisions = (current: BrowserWorkspaceStateSnapshot) =>
    workspacesWithGuests(held, current).map(({ workspaceId, revision }) => workspaceId + revision);
  expect(revisions(snapshot('c', 5, false))).toEqual(['a1', 'b1', 'c5']);
  expect(revisions(snapshot('a', 5))).toEqual(['a5', 'b1']);
  expect(revisions(snapshot('a', 0))).toEqual(['a1', 'b1']);
});
