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
const tabs = [projectTab(a, 'chat-a'), projectTab(b), projectTab(c)];

/** Each tab as its id and conversation, the active one marked. */
const show = (result: { tabs: readonly WorkspaceTab[]; activeTabId: string | null }) =>
  result.tabs
    .map(({ id, conversationId }) => {
      const mark = id === result.activeTabId ? '*' : '';
      return mark + id.replace('project:', '') + (conversationId ? `/${conversationId}` : '');
    })
    .join(' ');

describe('the stored record', () => {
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
  ])('%s', (text, record) => {
    expect(parseWorkspaceTabs(text)).toEqual(record);
  });
});

it('closes a tab and goes to its neighbour', () => {
  const close = (id: string) => {
    const { nextActiveTab, ...result } = closeWorkspaceTab(tabs, 'project:a', id);
    return [show(result), nextActiveTab?.id];
  };
  expect(close('project:a')).toEqual(['*b c', 'project:b']);
  expect(close('project:b')).toEqual(['*a/chat-a c', undefined]);
  expect(close('project:x')).toEqual(['*a/chat-a b c', undefined]);
  expect(show(closeWorkspaceTab(tabs, 'project:c', 'project:c'))).toBe('a/chat-a *b');
  expect(show(closeWorkspaceTab([projectTab(a)], 'project:a', 'project:a'))).toBe('');
});

it('takes only a whole new order', () => {
  const order = (...ids: string[]) =>
    show({
      tabs: reorderWorkspaceTabs(
        tabs,
        ids.map((id) => `project:${id}`),
      ),
      activeTabId: null,
    });
  expect(order('c', 'a', 'b')).toBe('c a/chat-a b');
  for (const wrong of [
    ['c', 'a'],
    ['c', 'a', 'a'],
    ['c', 'a', 'x'],
    ['c', 'a', 'b', 'b'],
  ]) {
    expect(order(...wrong)).toBe('a/chat-a b c');
  }
});

it('turns the active tab to another project', () => {
  expect(show(retargetActiveTab(tabs, 'project:a', b))).toBe('*b c');
  expect(show(retargetActiveTab(tabs, 'project:a', null))).toBe('*a b c');
  expect(retargetActiveTab(tabs, 'project:a', null).tabs[0]?.label).toBe('New chat');
  expect(show(retargetActiveTab(tabs, 'project:x', b))).toBe('a/chat-a b c');
});

it('opens a project behind the current one', () => {
  expect(show(ensureProjectTab([], null, a, 'now', b))).toBe('*a/now b');
  expect(show(ensureProjectTab([], null, null, null, b))).toBe('*b');
  expect(show(ensureProjectTab(tabs, 'project:a', a, 'now', { ...b, name: 'New' }))).toBe(
    '*a/now b c',
  );
});

it('remembers the conversation of the active tab alone', () => {
  const record = (projectId: string) =>
    show({
      tabs: recordActiveTabConversation(tabs, 'project:a', projectId, 'now'),
      activeTabId: null,
    });
  expect(record('a')).toBe('a/now b c');
  expect(record('b')).toBe('a/chat-a b c');
});

it('keeps in the record the tabs whose project could not be read', () => {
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

it('opens with the project last chosen, else the latest', () => {
  const projects = [
    { id: 'a', updated_at: '2024-02-01' },
    { id: 'b', updated_at: '2024-03-01' },
    { id: 'c', updated_at: '2024-03-01' },
  ];
  const pick = (saved: string | null, tab: string | null) =>
    pickInitialProject(projects, saved, tab)?.id;
  expect(pick('a', 'project:c')).toBe('a');
  expect(pick('gone', 'project:c')).toBe('c');
  expect(pick(null, null)).toBe('b');
  expect(pickInitialProject([], 'a', null)).toBeNull();
});
