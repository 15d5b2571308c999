/*
 * Tests the tab operations of `WorkspaceTabs` with a fake owner and a fake guest registry, so no
 * real page is loaded. Before each test, the workspace `w` is built anew with the tabs a, b and c.
 * The active tab is b, and all three belong to another chat than the one `chatOf` returns. The
 * tests call the public methods, then look at the shared `workspace` record, which these methods
 * change in place, or at the calls that the mocks recorded.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { GuestContents } from '../../../shell';
import type { BrowserWorkspaceRecord } from './browser-workspace-types';
import type { GuestPageRegistry } from './guest-contract';
import { createRegularTabRecord, WorkspaceTabs } from './workspace-tabs';

/**
 * There is no `goForward` here, so calling it although `canGoForward` returns false would throw an
 * error and fail the test.
 */
const guest = { canGoBack: () => true, goBack: vi.fn(), canGoForward: () => false };
const guests = {
  ensure: vi.fn(async () => guest as unknown as GuestContents),
  get: () => guest as unknown as GuestContents,
  load: vi.fn<GuestPageRegistry['load']>(async () => ({ ok: true })),
  makeBlank: vi.fn(),
  emulate: vi.fn(async () => {}),
  unregisterTab: vi.fn(),
  use: { begin: vi.fn() },
};
const emitStateChanged = vi.fn();
const notify = vi.fn();
let workspace: BrowserWorkspaceRecord;
let tabs: WorkspaceTabs;

beforeEach(() => {
  // The mocks are shared by all tests. This clears the recorded calls, on which the call counts
  // below depend, but keeps the implementations.
  vi.clearAllMocks();
  const pages = ['a', 'b', 'c'].map((tabId) => ({
    ...createRegularTabRecord(`https://${tabId}.example`, 'other chat'),
    tabId,
  }));
  workspace = { workspaceId: 'w', tabs: pages, activeTabId: 'b' } as BrowserWorkspaceRecord;
  const owner = {
    ready: Promise.resolve(),
    lifecycle: { notify },
    getWorkspace: (id: string) => (id === 'w' ? workspace : undefined),
    chatOf: () => 'chat',
    buildStateSnapshot: () => ({ ...workspace, projectPath: null, revision: 1 }),
    schedulePersist: vi.fn(),
    emitStateChanged,
  };
  tabs = new WorkspaceTabs(owner, guests as unknown as GuestPageRegistry);
});
/**
 * Puts an asterisk after the active tab: `a* c` means that a and c are open and a is active.
 */
const getTabOrder = () =>
  workspace.tabs.map(({ tabId }) => tabId + (tabId === workspace.activeTabId ? '*' : '')).join(' ');

it('tabs can be opened, closed and reordered', async () => {
  // The three tabs belong to the same chat, so closing b activates the first remaining tab, a, and
  // not its neighbour c.
  await tabs.closeTab('w', 'b');
  expect(getTabOrder()).toBe('a* c');
  expect(guests.unregisterTab).toHaveBeenCalledWith('w', 'b');
  await tabs.reorderTabs('w', ['c', 'a']);
  expect(getTabOrder()).toBe('c a*');
  // Neither of these calls changes the active tab: `gone` doesn't exist, and the new tab is
  // created with `activate` set to false. An ftp address is invalid, so the new tab is blank.
  await tabs.activateTab('w', 'gone');
  await tabs.createTab('w', 'ftp://a.example', false);
  expect(workspace.tabs[2]).toMatchObject({
    url: '',
    title: 'New Tab',
    conversationId: 'chat',
  });
  expect(workspace.activeTabId).toBe('a');
  // Three tabs are open now. The first list has only two ids, the second has two left without the
  // duplicate, and in the third only two of the three ids are found.
  for (const wrong of [
    ['a', 'c'],
    ['a', 'a', 'c'],
    ['a', 'c', 'gone'],
  ]) {
    await expect(tabs.reorderTabs('w', wrong)).rejects.toThrow('exactly once');
  }
  expect(await tabs.createTab('gone')).toBeNull();
});

it('showing the workspace activates a tab, and creates one if necessary', async () => {
  workspace.activeTabId = 'gone';
  const [, b] = workspace.tabs;
  // Only b belongs to the visible chat now. The pages of a and c can't be shown, so b is activated
  // although a comes first.
  if (b) b.conversationId = 'chat';
  await tabs.setVisible('w', true);
  expect(getTabOrder()).toBe('a b* c');
  for (const tabId of ['a', 'b', 'c']) await tabs.closeTab('w', tabId);
  expect(workspace.activeTabId).toBeNull();
  // Closing the tabs has sent events. Without this, they would hide whether `setVisible` sends one
  // itself.
  emitStateChanged.mockClear();
  const state = await tabs.setVisible('w', true);
  expect(state).toMatchObject({ visible: true, tabs: [{ title: 'New Tab' }] });
  expect(emitStateChanged).not.toHaveBeenCalled();
});

it('listeners are notified when a tab is no longer visible', async () => {
  // b is already active, and the new tab stays in the background, so no tab is hidden by these two
  // calls.
  await tabs.activateTab('w', 'b');
  await tabs.createTab('w', '', false);
  expect(notify).not.toHaveBeenCalled();
  await tabs.activateTab('w', 'c');
  await tabs.createTab('w');
  expect(notify.mock.calls).toEqual([
    ['w', 'b'],
    ['w', 'c'],
  ]);
  await tabs.setVisible('w', false);
  // Hiding the workspace notifies once for each of its five tabs, a, b, c and the two created
  // here, in addition to the two earlier calls.
  expect(notify).toHaveBeenCalledTimes(2 + 5);
});

it('tabs can load addresses and go back in their history', async () => {
  await tabs.navigateTab('w', 'a', 'localhost:3000');
  const [, , , url] = guests.load.mock.calls[0] ?? [];
  expect(url).toBe('http://localhost:3000/');
  await expect(tabs.navigateTab('w', 'a', 'ftp://a.example')).rejects.toThrow('Only http');
  // An address of only spaces counts as blank, so the tab is emptied instead of loading something.
  await tabs.navigateTab('w', 'a', ' ');
  expect(guests.makeBlank).toHaveBeenCalledTimes(1);
  await tabs.goBack('w', 'a');
  await tabs.goForward('w', 'a');
  expect(guest.goBack).toHaveBeenCalledTimes(1);
});

it('reloadPreviewTabs moves the tabs of a preview to its new port', async () => {
  const [a, b, c] = workspace.tabs;
  // The path starts with two slashes. If it were resolved as a relative address, `shop.example`
  // would become the host, but only the port may change.
  if (a) a.url = 'http://localhost:5173//shop.example/tea?cup=1#top';
  if (b) b.url = 'http://127.0.0.1:5174/';
  // This tab is already at the new port under another loopback name. It is reloaded with its
  // address unchanged, while b on port 5174 is left alone.
  if (c) c.url = 'http://127.0.0.1:5175/';
  tabs.reloadPreviewTabs('w', 'http://localhost:5173/', 'http://localhost:5175/');
  await vi.waitFor(() => expect(guests.load).toHaveBeenCalled());
  expect(guests.load.mock.calls.map(([, { tabId }, , url]) => [tabId, url])).toEqual([
    ['a', 'http://localhost:5175//shop.example/tea?cup=1#top'],
    ['c', 'http://127.0.0.1:5175/'],
  ]);
});

it('refreshTab throws an error if loading fails, unless another page was requested', async () => {
  // The failure applies to the next load only. After that, `load` succeeds again.
  const fail = (code: string) =>
    guests.load.mockResolvedValueOnce({ ok: false, error: { code, message: 'ERR_FAILED' } });
  fail('-2');
  await expect(tabs.refreshTab('w', 'a')).rejects.toThrow('ERR_FAILED');
  fail('navigation_superseded');
  await tabs.refreshTab('w', 'a');
});
