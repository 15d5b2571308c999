/*
 * Tests the functions that open, close, reorder, save and restore workspace tabs, and the choice
 * of the project to open at startup. The tab functions return new lists instead of changing their
 * input, which is why the tests can share one `tabs` constant. Most results are compared as short
 * strings, such as `*a/chat-a b c` for three tabs of which the first is active and has a chat
 * open.
 */
import { describe, expect, it } from 'vitest';
import { pickInitialProject } from './selected-project';
import {
  closeWorkspaceTab,
  ensureProjectTab,
  parseWorkspaceTabs,
  projectTab,
  readWorkspaceTabs,
  recordActiveTabConversation,
  reorderWorkspaceTabs,
  retargetActiveTab,
  type WorkspaceTab,
  writeWorkspaceTabs,
} from './workspace-tabs';

const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, name: id.toUpperCase() })) as [
  { id: string; name: string },
  { id: string; name: string },
  { id: string; name: string },
];
/**
 * Only the first tab has a chat, so a lost or misplaced chat shows up in the formatted result.
 */
const tabs = [projectTab(a, 'chat-a'), projectTab(b), projectTab(c)];

/** Formats each tab as its project ID and chat ID, with a `*` before the active one. */
const formatTabs = (result: { tabs: readonly WorkspaceTab[]; activeTabId: string | null }) =>
  result.tabs
    .map(({ id, conversationId }) => {
      const mark = id === result.activeTabId ? '*' : '';
      return mark + id.replace('project:', '') + (conversationId ? `/${conversationId}` : '');
    })
    .join(' ');

describe('parseWorkspaceTabs', () => {
  // Text that isn't a JSON record gives null, while a record without tabs gives an empty list.
  // `projectIds` is the older format, whose tabs have no chat. Of two entries for project `a`, the
  // first wins and keeps chat `x`.
  it.each([
    [null, null],
    ['{"cut', null],
    ['{}', { tabs: [], activeTabId: null }],
    [
      '{"projectIds":["a","","a","b"],"activeTabId":7}',
      {
        tabs: [
          { projectId: 'a', conversationId: null },
          { projectId: 'b', conversationId: null },
        ],
        activeTabId: null,
      },
    ],
    [
      '{"tabs":[null,3,{"projectId":"a","conversationId":"x"},{"projectId":"a"}],"activeTabId":"t"}',
      { tabs: [{ projectId: 'a', conversationId: 'x' }], activeTabId: 't' },
    ],
  ])('returns the valid tabs in %s', (text, record) => {
    expect(parseWorkspaceTabs(text)).toEqual(record);
  });
});

it('closeWorkspaceTab activates the neighboring tab when the active one is closed', () => {
  const close = (id: string) => {
    // Takes `nextActiveTab` out, because it is set only when the active tab was closed and is
    // checked separately.
    const { nextActiveTab, ...result } = closeWorkspaceTab(tabs, 'project:a', id);
    return [formatTabs(result), nextActiveTab?.id];
  };
  // The first tab has no left neighbor, so the index is held at 0 and `b`, which moves up, becomes
  // active.
  expect(close('project:a')).toEqual(['*b c', 'project:b']);
  expect(close('project:b')).toEqual(['*a/chat-a c', undefined]);
  expect(close('project:x')).toEqual(['*a/chat-a b c', undefined]);
  // Closing index 2 activates index 1, the left neighbor.
  expect(formatTabs(closeWorkspaceTab(tabs, 'project:c', 'project:c'))).toBe('a/chat-a *b');
  expect(formatTabs(closeWorkspaceTab([projectTab(a)], 'project:a', 'project:a'))).toBe('');
});

it('reorderWorkspaceTabs applies an order only if it contains every tab exactly once', () => {
  const order = (...ids: string[]) =>
    formatTabs({
      tabs: reorderWorkspaceTabs(
        tabs,
        ids.map((id) => `project:${id}`),
      ),
      activeTabId: null,
    });
  expect(order('c', 'a', 'b')).toBe('c a/chat-a b');
  // Each order fails differently: one is too short, one repeats an ID and shrinks to two tabs, one
  // names an unknown tab, and one has four entries although it covers all three tabs.
  for (const wrong of [
    ['c', 'a'],
    ['c', 'a', 'a'],
    ['c', 'a', 'x'],
    ['c', 'a', 'b', 'b'],
  ]) {
    expect(order(...wrong)).toBe('a/chat-a b c');
  }
});

it('retargetActiveTab switches the active tab to another project or a new chat', () => {
  // The tab of `b` takes the place of `a`, and the old tab of `b` is dropped, so that no project
  // has two tabs.
  expect(formatTabs(retargetActiveTab(tabs, 'project:a', b))).toBe('*b c');
  // A new chat keeps the tab's ID, so it still prints as `a`, but its project and chat are gone.
  expect(formatTabs(retargetActiveTab(tabs, 'project:a', null))).toBe('*a b c');
  expect(retargetActiveTab(tabs, 'project:a', null).tabs[0]?.label).toBe('New chat');
  // An unknown active tab leaves the list as it was.
  expect(formatTabs(retargetActiveTab(tabs, 'project:x', b))).toBe('a/chat-a b c');
});

it('ensureProjectTab adds a tab for the target project, and keeps the current tab active', () => {
  // The current project has no tab yet, so it gets one with its open chat before the target is
  // added to its right.
  expect(formatTabs(ensureProjectTab([], null, a, 'now', b))).toBe('*a/now b');
  expect(formatTabs(ensureProjectTab([], null, null, null, b))).toBe('*b');
  // The target already has a tab, which is updated where it stands instead of being added again.
  expect(formatTabs(ensureProjectTab(tabs, 'project:a', a, 'now', { ...b, name: 'New' }))).toBe(
    '*a/now b c',
  );
});

it('recordActiveTabConversation ignores a chat that doesn’t belong to the active tab’s project', () => {
  const record = (projectId: string) =>
    formatTabs({
      tabs: recordActiveTabConversation(tabs, 'project:a', projectId, 'now'),
      activeTabId: null,
    });
  expect(record('a')).toBe('a/now b c');
  expect(record('b')).toBe('a/chat-a b c');
});

it('writeWorkspaceTabs keeps saved tabs whose projects could not be loaded, at their positions', () => {
  const texts = new Map<string, string>();
  const storage = {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  };
  const unread = {
    tabs: [
      { projectId: 'a', conversationId: 'old' },
      { projectId: 'z', conversationId: 'chat-z' },
    ],
    activeTabId: 'project:z',
  };
  // Project `a` has an open tab, so its unloaded entry with chat `old` is ignored. `z` has no
  // `after` and goes to the end. The active tab is null, so the unloaded one, `project:z`, is
  // saved.
  writeWorkspaceTabs(storage, tabs, null, unread);
  expect(readWorkspaceTabs(storage)).toEqual({
    tabs: [
      { projectId: 'a', conversationId: 'chat-a' },
      { projectId: 'b', conversationId: null },
      { projectId: 'c', conversationId: null },
      { projectId: 'z', conversationId: 'chat-z' },
    ],
    activeTabId: 'project:z',
  });
});

it('if the last selected project no longer exists at startup, the project of the active tab opens', () => {
  const projects = [
    { id: 'a', updated_at: '2024-02-01' },
    { id: 'b', updated_at: '2024-03-01' },
    { id: 'c', updated_at: '2024-03-01' },
  ];
  const pick = (saved: string | null, tab: string | null) =>
    pickInitialProject(projects, saved, tab)?.id;
  expect(pick('a', 'project:c')).toBe('a');
  // No project has the ID `gone`, so the tab ID `project:c` decides.
  expect(pick('gone', 'project:c')).toBe('c');
  // `b` and `c` have the same date. Only a strictly later date replaces the candidate, so the
  // first of them wins.
  expect(pick(null, null)).toBe('b');
  expect(pickInitialProject([], 'a', null)).toBeNull();
});
