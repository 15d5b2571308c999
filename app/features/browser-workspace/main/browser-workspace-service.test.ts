import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { FakeShell } from '../../../shell/fake';
import { createFakeShell } from '../../../shell/fake';
import type { BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';
import { BrowserWorkspaceService } from './browser-workspace-service';

let folder: string;
let shell: FakeShell;
let service: BrowserWorkspaceService;
let told: BrowserWorkspaceStateSnapshot[];

const path = (name: string) => join(folder, name);
const stateFile = () => path('data/browser-workspaces/state.json');

function start(): BrowserWorkspaceService {
  told = [];
  service = new BrowserWorkspaceService({
    userDataPath: path('data'),
    images: shell.images,
    sessions: shell.sessions,
    dialogs: shell.dialogs,
    mainWindow: () => undefined,
    send: (channel, ...args) => {
      if (channel.name === 'browserWorkspace:stateChanged') told.push(args[0] as never);
    },
    readPageTools: async () => '',
    isMadeForConversation: (place) => place.includes('worktree'),
  });
  return service;
}

async function restart(): Promise<void> {
  await service.dispose();
  start();
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'browser-workspaces-'));
  for (const name of ['shop', 'other', 'worktree']) await mkdir(path(name));
  shell = createFakeShell();
  start();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await service.dispose().catch(() => {});
  await rm(folder, { recursive: true });
});

const resolve = (conversationId: string, name?: string, draftId?: string) =>
  service.conversations.resolveForConversation({
    conversationId,
    draftId,
    projectId: 'p',
    projectPath: name && path(name),
  });

/** Shows the chat a page beside its tab of the beginning. */
async function open(conversationId: string, name?: string, url = 'https://a.example/') {
  const { workspaceId } = await resolve(conversationId, name);
  await service.tabs.setVisible(workspaceId, true);
  const state = await service.tabs.createTab(workspaceId, url);
  return state as BrowserWorkspaceStateSnapshot;
}

const urls = ({ tabs }: { tabs: { url: string }[] }) => tabs.map(({ url }) => url);

describe('the browser of a chat', () => {
  it('is that of its folder, which it shares with the chats there', async () => {
    const [first, second] = await Promise.all([resolve('a', 'shop'), resolve('b', 'shop/.')]);
    expect(second.workspaceId).toBe(first.workspaceId);
    expect(second.state.revision).toBeGreaterThan(first.state.revision);
    expect(told).toHaveLength(1);
    expect((await resolve('a')).workspaceId).toBe(first.workspaceId);
    await expect(resolve('a', 'other')).rejects.toMatchObject({
      code: 'workspace_binding_conflict',
      boundProjectPath: path('shop'),
      requestedProjectPath: path('other'),
    });
  });

  it('begins without a folder, and goes on in that of its folder with its pages', async () => {
    const early = await resolve('early');
    expect(early.state).toMatchObject({ workspaceKey: 'conversation:early', degraded: true });
    const placed = await resolve('early', 'shop');
    expect(placed.workspaceId).toBe(early.workspaceId);
    expect(placed.state).toMatchObject({ projectPath: path('shop'), degraded: false });
    await resolve('late');
    const pages = await open('late', undefined, 'https://late.example/');
    const joined = await resolve('late', 'shop');
    expect(joined.workspaceId).toBe(placed.workspaceId);
    expect(joined.state).toMatchObject({ activeTabId: pages.activeTabId });
    expect(urls(joined.state)).toContain('https://late.example/');

    // An agent at work unseen takes no page from before the user.
    await resolve('unseen');
    await open('unseen', undefined, 'https://unseen.example/');
    await resolve('late');
    const workspace = await service.conversations.resolveForTool('unseen', path('shop'), true);
    expect(workspace).toMatchObject({ activeTabId: pages.activeTabId });
    expect(urls(workspace ?? { tabs: [] })).toContain('https://unseen.example/');
  });

  it('is that of another folder when the user wants it, and only then', async () => {
    const { workspaceId } = await open('a', 'shop');
    const rebind = (expected: string) =>
      service.conversations.rebindConversationToProject({
        conversationId: 'a',
        projectPath: path('other'),
        expectedBoundProjectPath: path(expected),
      });
    await expect(rebind('other')).rejects.toMatchObject({ boundProjectPath: path('shop') });
    const moved = await rebind('shop');
    expect(moved.state).toMatchObject({ visible: true, tabs: [{ title: 'New Tab' }] });
    expect(urls((await service.getState(workspaceId)) ?? { tabs: [] })).toHaveLength(2);
  });

  it('moves with the chat into its worktree, with its own pages and without their cookies', async () => {
    const others = await open('b', 'shop', 'https://b.example/');
    const pages = await open('a', 'shop');
    const own = pages.tabs.filter(({ tabId }) => !others.tabs.some((tab) => tab.tabId === tabId));
    const left = async () => urls((await service.getState(pages.workspaceId)) ?? { tabs: [] });
    await service.conversations.bindConversationProjectPath('a', path('worktree'));
    await service.conversations.bindConversationProjectPath('never used', path('worktree'));
    // The window still shows them where they were, and opens one more there.
    expect(await left()).toHaveLength(3);
    const late = await service.tabs.createTab(pages.workspaceId, 'https://late.example/');
    own.push(...(late?.tabs.slice(-1) ?? []));
    const { state } = await resolve('a', 'worktree');
    expect(state).toMatchObject({ tabs: own, activeTabId: late?.activeTabId, visible: false });
    expect([state.hasMovedPages, others.hasMovedPages]).toEqual([true, undefined]);
    expect(state.partition).not.toBe(pages.partition);
    await vi.waitFor(async () => expect(await left()).toEqual(urls(others)));
    // Agents that were at work name the old folder.
    for (const chat of ['a', 'never used']) {
      const found = await service.conversations.resolveForTool(chat, path('shop'), true);
      expect(found?.canonicalProjectPath).toBe(path('worktree'));
    }

    await service.conversations.bindConversationProjectPath('a', path('shop'));
    expect(urls((await resolve('a', 'shop')).state)).toEqual([
      ...urls(others),
      ...urls({ tabs: own }),
    ]);
  });

  it('has what was opened beside it before its first message, unlike older chats', async () => {
    const { tabs, workspaceId, ...state } = await open('draft:p', 'shop');
    await attach({ tabs, workspaceId, ...state });
    const isLoading = async () => (await service.getState(workspaceId))?.tabs[1]?.isLoading;
    await vi.waitFor(async () => expect(await isLoading()).toBe(false));
    const owners = async (...place: Parameters<typeof resolve>) =>
      (await resolve(...place)).state.tabs.map(({ conversationId }) => conversationId);
    expect(await owners('old', 'shop')).toEqual(['draft:p', 'draft:p']);
    // It was given a worktree at once.
    expect(await owners('new', 'worktree', 'draft:p')).toEqual(['new', 'new']);
    const moved = await resolve('new', 'worktree');
    expect(urls(moved.state)).toEqual(urls({ tabs }));
  });

  it('leaves the page as it is in which the user writes, until he himself loads it anew', async () => {
    const { workspaceId, ...state } = await open('a', 'shop', 'http://localhost:4000/');
    const tabId = state.activeTabId ?? '';
    const { page, guest } = await attach({ workspaceId, ...state });
    const seen = (id: string) => service.resolveActiveGuest(id, tabId, page);
    await vi.waitFor(async () => expect(await seen(workspaceId)).toBe(guest));
    guest.emit('input', { kind: 'keyDown' });
    guest.answerScript = async (script) => script.includes('HoldsWords');
    const load = vi.spyOn(guest, 'load');

    await service.tabs.refreshTab(workspaceId, tabId, 'nobody');
    service.tabs.followServer(workspaceId, 'http://localhost:4000/', 'http://localhost:4000/');
    await service.conversations.bindConversationProjectPath('a', path('worktree'));
    const moved = await resolve('a', 'worktree');
    expect(moved.state).toMatchObject({
      visible: true,
      tabs: [{}, { partition: state.partition }],
    });
    // Its place in the window is still the old one.
    const isLeft = async () =>
      (await service.getState(workspaceId))?.tabs.some((tab) => tab.tabId === tabId);
    expect(await isLeft()).toBe(true);
    const registration = { workspaceId: moved.workspaceId, tabId, webContentsId: guest.id };
    await service.registerGuest(registration, page);
    await vi.waitFor(async () => expect(await isLeft()).toBe(false));
    expect(await seen(moved.workspaceId)).toBe(guest);
    expect(load).not.toHaveBeenCalled();

    await service.tabs.refreshTab(moved.workspaceId, tabId);
    expect(load).toHaveBeenCalledOnce();
  });

  it('keeps the links that its page opens, whichever chat is on screen by then', async () => {
    const { guest } = await attach(await open('a', 'shop'));
    const other = await open('b', 'shop', 'https://b.example/');
    guest.requestNewWindow({ url: 'https://link.example/', disposition: 'background-tab' });
    await vi.waitFor(async () =>
      expect((await service.getState(other.workspaceId))?.tabs.at(-1)).toMatchObject({
        url: 'https://link.example/',
        conversationId: 'a',
      }),
    );
  });

  it('stays the same when its folder gets another name', async () => {
    const { workspaceId } = await open('a', 'shop');
    await rename(path('shop'), path('store'));
    expect(await resolve('a', 'store')).toMatchObject({ workspaceId });
    expect((await resolve('b', 'store')).workspaceId).toBe(workspaceId);
  });
});

/** The tab's page is in the window, and still loading. */
async function attach({ workspaceId, partition, activeTabId }: BrowserWorkspaceStateSnapshot) {
  expect(service.acceptsPartition(partition)).toBe(true);
  const page = shell.windows.create({ title: '', width: 1, height: 1 }).contents;
  const guest = page.attachGuest({ partition });
  if (!guest) throw new Error('The guest was refused.');
  service.onGuestAttached(guest);
  const registration = { workspaceId, tabId: activeTabId ?? '', webContentsId: guest.id };
  await service.registerGuest(registration, page);
  return { page, guest };
}

it('knows the page that the user sees, and says when it is another one', async () => {
  const heard: unknown[] = [];
  const state = await open('a', 'shop');
  const tabId = state.activeTabId ?? '';
  service.addGuestLifecycleListener((_workspaceId, tab, _guest, event) => heard.push([tab, event]));
  const { page, guest } = await attach(state);
  const seen = () => service.resolveActiveGuest(state.workspaceId, tabId, page);
  await vi.waitFor(async () => expect(await seen()).toBe(guest));
  const other = shell.windows.create({ title: '', width: 1, height: 1 }).contents;
  expect(await service.resolveActiveGuest(state.workspaceId, tabId, other)).toBeNull();
  await resolve('b', 'other');
  expect(await seen()).toBeNull();
  expect(heard).toEqual([
    [tabId, 'registered'],
    [tabId, undefined],
  ]);
});

describe('what is removed', () => {
  it('goes with its last chat when it was made for one: pages, calls, and what they stored', async () => {
    const erase = vi.spyOn(shell.sessions, 'erase');
    const state = await open('a', 'worktree');
    await resolve('b', 'worktree');
    await attach(state);
    await service.teardownConversation('b');
    expect(await service.getState(state.workspaceId)).not.toBeNull();

    const [first] = state.tabs;
    const waiting = service.tabs.goBack(state.workspaceId, first?.tabId ?? '');
    await Promise.all([
      expect(waiting).rejects.toThrow('was removed'),
      service.teardownConversation('a'),
    ]);
    expect(told.at(-1)).toMatchObject({ visible: false, tabs: [], activeTabId: null });
    expect(service.acceptsPartition(state.partition)).toBe(false);
    expect(erase.mock.calls).toEqual([[state.partition]]);

    const kept = await open('c', 'shop');
    await open('d', 'shop', 'https://d.example/');
    await service.teardownConversation('c');
    const { state: shared } = await resolve('d', 'shop');
    expect([shared.workspaceId, urls(shared)]).toEqual([kept.workspaceId, ['https://d.example/']]);
  });

  it('goes with its worktree when the chat has left it', async () => {
    const { workspaceId } = await open('a', 'worktree');
    await service.conversations.rebindConversationToProject({
      conversationId: 'a',
      projectPath: path('shop'),
      expectedBoundProjectPath: path('worktree'),
    });
    await restart();
    expect(await service.getState(workspaceId)).not.toBeNull();
    await rm(path('worktree'), { recursive: true });
    await restart();
    expect(await service.getState(workspaceId)).toBeNull();
  });

  it('goes with its project, also from the disk', async () => {
    const shop = await open('a', 'shop');
    const worktree = await open('b', 'worktree');
    expect(await service.teardownProject({ projectId: 'unknown' })).toEqual([]);
    expect(await service.teardownProject({ projectId: 'p' })).toEqual([
      shop.workspaceId,
      worktree.workspaceId,
    ]);
    expect(await readFile(stateFile(), 'utf8')).not.toContain('bws_');
    await expect(service.teardownProject({ projectId: ' ' })).rejects.toThrow('is required');
  });
});

describe('after a restart', () => {
  it('has the same tabs, those on the address of the project’s dev server without it', async () => {
    const { workspaceId } = await open('a', 'shop');
    for (const url of ['http://127.0.0.1:5173/x', 'http://localhost:5174/']) {
      await service.tabs.createTab(workspaceId, url);
    }
    await service.dispose();
    const saved = JSON.parse(await readFile(stateFile(), 'utf8'));
    saved.workspaces[0].previewRuntime.expectedUrl = 'http://localhost:5173';
    saved.workspaces[0].previewRuntime.phase = 'running';
    saved.workspaces[0].tabs.push({ url: 'https://without-id.example' });
    await writeFile(stateFile(), JSON.stringify(saved));

    start();
    const { state } = await resolve('a');
    expect(state).toMatchObject({ workspaceId, visible: true });
    expect(urls(state)).toEqual(['', 'https://a.example/', '', 'http://localhost:5174/']);
    expect(state.activeTabId).toBe(state.tabs[3]?.tabId);
    expect(state.previewRuntime).toMatchObject({
      phase: 'stopped',
      lastError: 'Preview was terminated on previous app exit or crash.',
    });
  });

  it('begins anew when the file is damaged, and keeps that under another name', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    for (const content of ['{"version":1,', 'null', '{"version":2,"workspaces":[]}']) {
      await open('a', 'shop');
      await service.dispose();
      await writeFile(stateFile(), content);
      start();
      expect(urls((await resolve('a', 'shop')).state)).toEqual([]);
    }
    const names = await readdir(dirname(stateFile()));
    expect(names.filter((name) => name.includes('.damaged-'))).toHaveLength(3);
  });

  it('leaves a file alone that can’t be read for now', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    await service.dispose();
    await rm(stateFile(), { force: true });
    // Not even root reads a folder as a file.
    await mkdir(stateFile(), { recursive: true });
    start();
    await expect(resolve('a', 'shop')).rejects.toThrow('EISDIR');
    await service.dispose();
    expect(await readdir(dirname(stateFile()))).toEqual(['state.json']);
  });

  it('has the last whole file when a later one could not be written', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    await open('a', 'shop');
    await restart();
    // The saved tabs are read, and nothing is on its way to the disk.
    await service.getState('');
    const good = await readFile(stateFile(), 'utf8');
    // The disk takes nothing more.
    await rename(dirname(stateFile()), path('aside'));
    await writeFile(dirname(stateFile()), '');
    await open('a', 'shop', 'https://b.example/');
    await expect(service.dispose()).rejects.toThrow();
    expect(warn).toHaveBeenCalled();
    await rm(dirname(stateFile()));
    await rename(path('aside'), dirname(stateFile()));
    expect(await readFile(stateFile(), 'utf8')).toBe(good);

    await open('a', 'shop', 'https://c.example/');
    await service.dispose();
    expect(await readFile(stateFile(), 'utf8')).toContain('https://b.example/');
  });
});
