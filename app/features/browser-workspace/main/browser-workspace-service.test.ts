/*
 * Exercises the browser workspace service as a whole, with real files in a temporary folder and a
 * fake desktop shell in place of windows, pages and sessions. The hooks give each test a fresh
 * folder, shell and service in shared variables, which the helpers read and replace. Tests
 * typically bind a chat to a folder with `resolve` or `openPage`, then use `attach` if they need a
 * page that a window contains. That order matters, because a page is accepted only if its
 * partition belongs to an existing workspace. Tests of saved state dispose the service and start
 * another on the same data folder.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { findFreePort } from '../../../../base/node/free-port';
import { eventually } from '../../../../tests/eventually';
import type { FakeDesktopShell } from '../../../shell/fake';
import { createFakeDesktopShell } from '../../../shell/fake';
import type { FakeGuest } from '../../../shell/fake/contents';
import type { BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';
import { BrowserWorkspaceService } from './browser-workspace-service';

/**
 * These variables are replaced before each test, and `service` and `sentStates` also by `start`.
 * Read them when they are needed: a reference that was taken before a restart belongs to the
 * disposed service.
 */
let folder: string;
let shell: FakeDesktopShell;
let service: BrowserWorkspaceService;
/**
 * Holds the states sent since the last `start`, oldest first, so `at(-1)` is what a window would
 * show now.
 */
let sentStates: BrowserWorkspaceStateSnapshot[];

const path = (name: string) => join(folder, name);
const stateFile = () => path('data/browser-workspaces/state.json');

/**
 * Creates a service on the same data folder each time, so it finds whatever the previous one
 * saved. Dispose the previous service first, otherwise two services write to one state file.
 */
function start(): BrowserWorkspaceService {
  sentStates = [];
  service = new BrowserWorkspaceService({
    userDataPath: path('data'),
    images: shell.images,
    sessions: shell.sessions,
    dialogs: shell.dialogs,
    mainWindow: () => undefined,
    // Keeps only the state messages. The cast is needed because the type of the arguments depends
    // on the channel.
    send: (channel, ...args) => {
      if (channel.name === 'browserWorkspace:stateChanged') sentStates.push(args[0] as never);
    },
    readPageTools: async () => '',
    // Makes the folder `worktree` count as created for a chat, while `shop` and `other` are
    // ordinary project folders. The tests of removal depend on this difference.
    isMadeForConversation: (place) => place.includes('worktree'),
  });
  return service;
}

/**
 * Disposing comes first and is awaited because it writes the state that the next service loads.
 */
async function restart(): Promise<void> {
  await service.dispose();
  start();
}

// The three folders really exist, since some tests rename or delete them and expect the service to
// notice.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'browser-workspaces-'));
  for (const name of ['shop', 'other', 'worktree']) await mkdir(path(name));
  shell = createFakeDesktopShell();
  start();
});
// The service is disposed before its folder is deleted, so that no late save hits a missing
// folder. An error from disposing is ignored, because it would otherwise keep the folder from
// being deleted.
afterEach(async () => {
  vi.restoreAllMocks();
  await service.dispose().catch(() => {});
  await rm(folder, { recursive: true });
});

/**
 * Without a name, the chat has no known folder, and the service has to use what it remembers about
 * the chat. Every chat gets the project ID `p`, whichever folder it is in, which is why deleting
 * that project later removes the workspaces of several folders.
 */
const resolve = (conversationId: string, name?: string, draftId?: string) =>
  service.conversations.resolveForConversation({
    conversationId,
    draftId,
    projectId: 'p',
    projectPath: name && path(name),
  });

/** Opens a page in a new tab next to the chat. */
async function openPage(conversationId: string, name?: string, url = 'https://a.example/') {
  // In a workspace without tabs, this results in two tabs: a blank one, then the page. If there
  // are tabs already, only the page is added. Expected counts follow from this: after chats `b`
  // and `a` each open a page in `shop`, it has 3 tabs.
  const { workspaceId } = await resolve(conversationId, name);
  await service.tabs.setVisible(workspaceId, true);
  const state = await service.tabs.createTab(workspaceId, url);
  return state as BrowserWorkspaceStateSnapshot;
}

const getUrls = ({ tabs }: { tabs: { url: string }[] }) => tabs.map(({ url }) => url);

describe('the browser workspace of a chat', () => {
  it('is shared by all chats in the same folder', async () => {
    // Both requests run at the same time, so the second one arrives while the first may still be
    // creating the workspace. They must still end up with one workspace, and only its creation is
    // announced.
    const [first, second] = await Promise.all([resolve('a', 'shop'), resolve('b', 'shop/.')]);
    expect(second.workspaceId).toBe(first.workspaceId);
    expect(second.state.revision).toBeGreaterThan(first.state.revision);
    expect(sentStates).toHaveLength(1);
    // Without a folder, the remembered one is used. A different folder is an error that names both
    // folders, so the chat never moves silently.
    expect((await resolve('a')).workspaceId).toBe(first.workspaceId);
    await expect(resolve('a', 'other')).rejects.toMatchObject({
      code: 'workspace_binding_conflict',
      boundProjectPath: path('shop'),
      requestedProjectPath: path('other'),
    });
  });

  // A chat without a folder gets a workspace keyed by its own ID. Once the folder is known, there
  // are two outcomes: `early` keeps its workspace because `shop` has none yet, whereas `late`
  // finds one there and its tabs are merged into it.
  it('keeps its tabs when the chat is assigned to a project folder', async () => {
    const early = await resolve('early');
    expect(early.state).toMatchObject({ workspaceKey: 'conversation:early', degraded: true });
    const placed = await resolve('early', 'shop');
    expect(placed.workspaceId).toBe(early.workspaceId);
    expect(placed.state).toMatchObject({ projectPath: path('shop'), degraded: false });
    await resolve('late');
    const pages = await openPage('late', undefined, 'https://late.example/');
    const joined = await resolve('late', 'shop');
    expect(joined.workspaceId).toBe(placed.workspaceId);
    expect(joined.state).toMatchObject({ activeTabId: pages.activeTabId });
    expect(getUrls(joined.state)).toContain('https://late.example/');

    await resolve('unseen');
    await openPage('unseen', undefined, 'https://unseen.example/');
    // Makes `late` the current chat again. The tabs of `unseen` are then merged because of a tool
    // call in a chat that isn't shown, so they must arrive without changing which tab is active.
    await resolve('late');
    const workspace = await service.conversations.resolveForTool('unseen', path('shop'), true);
    expect(workspace).toMatchObject({ activeTabId: pages.activeTabId });
    expect(getUrls(workspace ?? { tabs: [] })).toContain('https://unseen.example/');
  });

  // The caller has to name the folder that it believes the chat is bound to. Naming `other` while
  // the chat is bound to `shop` is refused, so a confirmation that is out of date can't move the
  // chat. The old workspace keeps both of its tabs.
  it("is replaced by the workspace of another project folder only after the user's confirmation", async () => {
    const { workspaceId } = await openPage('a', 'shop');
    const rebind = (expected: string) =>
      service.conversations.rebindConversationToProject({
        conversationId: 'a',
        projectPath: path('other'),
        expectedBoundProjectPath: path(expected),
      });
    await expect(rebind('other')).rejects.toMatchObject({ boundProjectPath: path('shop') });
    const moved = await rebind('shop');
    expect(moved.state).toMatchObject({ visible: true, tabs: [{ title: 'New Tab' }] });
    expect(getUrls((await service.getState(workspaceId)) ?? { tabs: [] })).toHaveLength(2);
  });

  it('keeps its tabs, but not their cookies, if the chat moves to a worktree', async () => {
    const others = await openPage('b', 'shop', 'https://b.example/');
    const pages = await openPage('a', 'shop');
    // The tabs that `a` added to those of `b`. As `b` came first, the blank tab counts as one of
    // the others, and only the page of `a` remains.
    const own = pages.tabs.filter(({ tabId }) => !others.tabs.some((tab) => tab.tabId === tabId));
    const left = async () => getUrls((await service.getState(pages.workspaceId)) ?? { tabs: [] });
    // Binding only records the new folder. The tabs move when the chat is next resolved, so all 3
    // are still in the old workspace here.
    await service.conversations.bindConversationProjectPath('a', path('worktree'));
    await service.conversations.bindConversationProjectPath('never used', path('worktree'));
    expect(await left()).toHaveLength(3);
    // Opened between the binding and the move. This tab has to move as well, so it is added to the
    // expected ones.
    const late = await service.tabs.createTab(pages.workspaceId, 'https://late.example/');
    own.push(...(late?.tabs.slice(-1) ?? []));
    const { state } = await resolve('a', 'worktree');
    expect(state).toMatchObject({ tabs: own, activeTabId: late?.activeTabId, visible: false });
    expect([state.hasMovedPages, others.hasMovedPages]).toEqual([true, undefined]);
    expect(state.partition).not.toBe(pages.partition);
    // The old workspace gives up the moved tabs a little later than the new one shows them, hence
    // the wait.
    await vi.waitFor(async () => expect(await left()).toEqual(getUrls(others)));
    // The recorded folder takes precedence over the one that a tool call passes, even for a chat
    // that never had a tab.
    for (const chat of ['a', 'never used']) {
      const found = await service.conversations.resolveForTool(chat, path('shop'), true);
      expect(found?.canonicalProjectPath).toBe(path('worktree'));
    }

    // On the way back, the tabs are appended after those that stayed, so the order differs from
    // the original only if other tabs were opened meanwhile.
    await service.conversations.bindConversationProjectPath('a', path('shop'));
    expect(getUrls((await resolve('a', 'shop')).state)).toEqual([
      ...getUrls(others),
      ...getUrls({ tabs: own }),
    ]);
  });

  // Before its first message, a chat is known by a draft ID, which owns its tabs. Another chat
  // that opens the folder must not take them over. Only the chat that passes this draft ID becomes
  // their owner, and the tabs follow it even into a different folder.
  it('contains the tabs that were opened before the chat’s first message', async () => {
    const { tabs, workspaceId, ...state } = await openPage('draft:p', 'shop');
    await attach({ tabs, workspaceId, ...state });
    const isLoading = async () => (await service.getState(workspaceId))?.tabs[1]?.isLoading;
    await vi.waitFor(async () => expect(await isLoading()).toBe(false));
    const getTabOwners = async (...place: Parameters<typeof resolve>) =>
      (await resolve(...place)).state.tabs.map(({ conversationId }) => conversationId);
    expect(await getTabOwners('old', 'shop')).toEqual(['draft:p', 'draft:p']);
    expect(await getTabOwners('new', 'worktree', 'draft:p')).toEqual(['new', 'new']);
    const moved = await resolve('new', 'worktree');
    expect(getUrls(moved.state)).toEqual(getUrls({ tabs }));
  });

  it('reloads a page with unsaved input only if the user requests it', async () => {
    const { workspaceId, ...state } = await openPage('a', 'shop', 'http://localhost:4000/');
    const tabId = state.activeTabId ?? '';
    const { page, guest } = await attach({ workspaceId, ...state });
    const getVisiblePage = (id: string) => service.resolveActiveGuest(id, tabId, page);
    await vi.waitFor(async () => expect(await getVisiblePage(workspaceId)).toBe(guest));
    // Typing alone is not enough to mark the page as unsaved: the service also asks the page
    // through a script. The fake page answers true to the script that contains `HoldsWords` and
    // false to all others.
    guest.emit('input', { kind: 'keyDown' });
    guest.answerScript = async (script) => script.includes('HoldsWords');
    const load = vi.spyOn(guest, 'load');

    // Three causes that would normally load the page again: a refresh that isn't the user's, a
    // restarted development server and a move to a worktree. None of them may reach `load`.
    await service.tabs.refreshTab(workspaceId, tabId, 'nobody');
    service.tabs.reloadPreviewTabs(workspaceId, 'http://localhost:4000/', 'http://localhost:4000/');
    await service.conversations.bindConversationProjectPath('a', path('worktree'));
    const moved = await resolve('a', 'worktree');
    // The page's tab keeps its old partition in the new workspace. With the new partition, the
    // page would need another session and would have to be loaded again.
    expect(moved.state).toMatchObject({
      visible: true,
      tabs: [{}, { partition: state.partition }],
    });
    // The tab exists in both workspaces until the page is registered in the new one. The
    // registration below uses the same web contents, which shows that the page itself was handed
    // over.
    const isLeft = async () =>
      (await service.getState(workspaceId))?.tabs.some((tab) => tab.tabId === tabId);
    expect(await isLeft()).toBe(true);
    const registration = { workspaceId: moved.workspaceId, tabId, webContentsId: guest.id };
    await service.registerGuest(registration, page);
    await vi.waitFor(async () => expect(await isLeft()).toBe(false));
    expect(await getVisiblePage(moved.workspaceId)).toBe(guest);
    expect(load).not.toHaveBeenCalled();

    // Without a third argument, the refresh counts as the user's own request, so it loads the page
    // despite the input.
    await service.tabs.refreshTab(moved.workspaceId, tabId);
    expect(load).toHaveBeenCalledOnce();
  });

  // The page of `b` is opened last and is the active one. The new tab must nevertheless belong to
  // `a`, whose page contained the link, so the owner has to come from the opening tab.
  it('opens a link in a new tab of the same chat if two chats share the workspace', async () => {
    const { guest } = await attach(await openPage('a', 'shop'));
    const other = await openPage('b', 'shop', 'https://b.example/');
    guest.requestNewWindow({ url: 'https://link.example/', disposition: 'background-tab' });
    await vi.waitFor(async () =>
      expect((await service.getState(other.workspaceId))?.tabs.at(-1)).toMatchObject({
        url: 'https://link.example/',
        conversationId: 'a',
      }),
    );
  });

  // Chat `b` has never seen the old name, yet it gets the same workspace. The folder therefore has
  // to be recognized by more than its path.
  it('stays the same if its folder is renamed', async () => {
    const { workspaceId } = await openPage('a', 'shop');
    await rename(path('shop'), path('store'));
    expect(await resolve('a', 'store')).toMatchObject({ workspaceId });
    expect((await resolve('b', 'store')).workspaceId).toBe(workspaceId);
  });
});

/** Simulates a window that contains the active tab's page, which is still loading. */
async function attach({ workspaceId, partition, activeTabId }: BrowserWorkspaceStateSnapshot) {
  // Follows the order in which a window creates a page: the partition is checked, the page is
  // attached, and then the window registers it for a tab. The check isn't a mere assertion, since
  // it also announces the page to the registry.
  expect(service.acceptsPartition(partition)).toBe(true);
  const page = shell.windows.create({ title: '', width: 1, height: 1 }).contents;
  const guest = page.attachGuest({ partition });
  if (!guest) throw new Error('The guest was refused.');
  service.onGuestAttached(guest);
  const registration = { workspaceId, tabId: activeTabId ?? '', webContentsId: guest.id };
  await service.registerGuest(registration, page);
  return { page, guest };
}

it('the browser workspace notices that a server outside Vostrel has ended when its page can’t be loaded', async () => {
  const port = await findFreePort();
  const url = `http://127.0.0.1:${port}/`;
  const code = `require('node:http').createServer((_, response) => response.end())
    .listen(${port}, '127.0.0.1', () => console.log('ready'));`;
  await writeFile(path('shop/server.js'), code);
  // The temporary folder can lie behind a symbolic link, as on macOS. The resolved path makes the
  // configured folder equal to the one in which the server process really runs.
  const cwd = await realpath(path('shop'));
  const launch = { cwd, command: process.execPath, args: ['server.js'] };
  const server = spawn(launch.command, launch.args, { cwd: launch.cwd });
  // Also ends the server if an expectation fails before the test does so itself.
  onTestFinished(() => void server.kill());
  // The server prints a line once it listens. Running the preview earlier would find nothing on
  // the port.
  await once(server.stdout, 'data');
  const state = await openPage('a', 'shop', url);
  const { workspaceId, activeTabId } = state;
  const { guest } = await attach(state);
  // The configuration describes the server that is already running, so running the preview
  // attaches to it instead of starting a second one on the same port.
  await service.previews.updatePreviewConfig(workspaceId, {
    ...launch,
    version: 1,
    expectedUrl: url,
    readinessCheck: { type: 'http' },
  });
  const { previewRuntime } = await service.previews.runPreview(workspaceId);
  expect(previewRuntime.logsTail.join()).toContain('Attached existing preview');

  // The service didn't start this process, so it gets no exit event from it. The failed page load
  // is what tells it that the server is gone.
  server.kill();
  await once(server, 'exit');
  (guest as FakeGuest).failures.set(url, { code: -102, description: 'ERR_CONNECTION_REFUSED' });
  await expect(service.tabs.refreshTab(workspaceId, activeTabId ?? '')).rejects.toThrow();
  // The refresh is rejected at once, but the preview's phase changes separately, so it has to be
  // polled.
  await eventually(async () =>
    expect((await service.getState(workspaceId))?.previewRuntime.phase).toBe('failed'),
  );
});

it('resolveActiveGuest returns a page only while it is visible', async () => {
  const events: unknown[] = [];
  const state = await openPage('a', 'shop');
  const tabId = state.activeTabId ?? '';
  // Added before the page is attached, so that the registration is among the events.
  service.addGuestLifecycleListener((_workspaceId, tab, _guest, event) =>
    events.push([tab, event]),
  );
  const { page, guest } = await attach(state);
  const getVisiblePage = () => service.resolveActiveGuest(state.workspaceId, tabId, page);
  await vi.waitFor(async () => expect(await getVisiblePage()).toBe(guest));
  // The same tab is refused to a different window, because its page isn't attached there.
  const other = shell.windows.create({ title: '', width: 1, height: 1 }).contents;
  expect(await service.resolveActiveGuest(state.workspaceId, tabId, other)).toBeNull();
  // Resolving another chat makes that chat's workspace the current one, which hides the page of
  // `a`. The events below contain no removal: a hidden page stays registered.
  await resolve('b', 'other');
  expect(await getVisiblePage()).toBeNull();
  expect(events).toEqual([
    [tabId, 'registered'],
    [tabId, undefined],
  ]);
});

describe('removing browser workspaces', () => {
  it('deletes a worktree’s workspace when its last chat is deleted', async () => {
    const erase = vi.spyOn(shell.sessions, 'erase');
    const state = await openPage('a', 'worktree');
    await resolve('b', 'worktree');
    await attach(state);
    // Chat `a` still uses the workspace, so deleting `b` must leave it alone.
    await service.teardownConversation('b');
    expect(await service.getState(state.workspaceId)).not.toBeNull();

    const [first] = state.tabs;
    // The first tab is blank and has no page, so going back waits for one. Removing the workspace
    // has to end this wait with an error. The expectation is attached before the removal starts,
    // so the rejection is never unhandled.
    const waiting = service.tabs.goBack(state.workspaceId, first?.tabId ?? '');
    await Promise.all([
      expect(waiting).rejects.toThrow('was removed'),
      service.teardownConversation('a'),
    ]);
    expect(sentStates.at(-1)).toMatchObject({ visible: false, tabs: [], activeTabId: null });
    expect(service.acceptsPartition(state.partition)).toBe(false);
    expect(erase.mock.calls).toEqual([[state.partition]]);

    // `shop` wasn't made for a chat, and `d` still uses it. Only the tabs of `c` disappear,
    // including the blank one that came with its first page.
    const kept = await openPage('c', 'shop');
    await openPage('d', 'shop', 'https://d.example/');
    await service.teardownConversation('c');
    const { state: shared } = await resolve('d', 'shop');
    expect([shared.workspaceId, getUrls(shared)]).toEqual([
      kept.workspaceId,
      ['https://d.example/'],
    ]);
  });

  it('deletes the workspace of an unused worktree when the worktree is deleted', async () => {
    const { workspaceId } = await openPage('a', 'worktree');
    // Leaves the worktree's workspace without any chat. That alone doesn't remove it: the first
    // restart keeps it because the folder exists, and the second removes it because the folder is
    // gone.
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

  it('deletes all workspaces of a deleted project, also from the disk', async () => {
    const shop = await openPage('a', 'shop');
    const worktree = await openPage('b', 'worktree');
    expect(await service.teardownProject({ projectId: 'unknown' })).toEqual([]);
    expect(await service.teardownProject({ projectId: 'p' })).toEqual([
      shop.workspaceId,
      worktree.workspaceId,
    ]);
    // Read without waiting or disposing, since the deletion itself must not finish before the file
    // is written.
    expect(await readFile(stateFile(), 'utf8')).not.toContain('bws_');
    await expect(service.teardownProject({ projectId: ' ' })).rejects.toThrow('is required');
  });
});

describe('after a restart of the application', () => {
  it('all tabs are restored, but those of the development server are blank', async () => {
    const { workspaceId } = await openPage('a', 'shop');
    for (const url of ['http://127.0.0.1:5173/x', 'http://localhost:5174/']) {
      await service.tabs.createTab(workspaceId, url);
    }
    await service.dispose();
    const saved = JSON.parse(await readFile(stateFile(), 'utf8'));
    saved.workspaces[0].previewRuntime.expectedUrl = 'http://localhost:5173';
    saved.workspaces[0].previewRuntime.phase = 'running';
    // An entry without an ID is dropped: 5 tabs are in the file and 4 are restored.
    saved.workspaces[0].tabs.push({ url: 'https://without-id.example' });
    await writeFile(stateFile(), JSON.stringify(saved));

    start();
    const { state } = await resolve('a');
    expect(state).toMatchObject({ workspaceId, visible: true });
    expect(getUrls(state)).toEqual(['', 'https://a.example/', '', 'http://localhost:5174/']);
    expect(state.activeTabId).toBe(state.tabs[3]?.tabId);
    expect(state.previewRuntime).toMatchObject({
      phase: 'stopped',
      lastError: 'Preview was terminated on previous app exit or crash.',
    });
  });

  it('a damaged file is renamed, and the browser starts without tabs', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Covers JSON that breaks off, valid JSON that isn't an object, and an unknown version. Each
    // file is set aside under a name of its own, so three remain at the end.
    for (const content of ['{"version":1,', 'null', '{"version":2,"workspaces":[]}']) {
      await openPage('a', 'shop');
      await service.dispose();
      await writeFile(stateFile(), content);
      start();
      expect(getUrls((await resolve('a', 'shop')).state)).toEqual([]);
    }
    const names = await readdir(dirname(stateFile()));
    expect(names.filter((name) => name.includes('.damaged-'))).toHaveLength(3);
  });

  it('an unreadable file with the saved browser tabs is not overwritten', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    await service.dispose();
    await rm(stateFile(), { force: true });
    // A folder in place of the file makes reading fail although nothing is known to be damaged. In
    // this case, the file must be neither renamed nor replaced, and each request reports the
    // error.
    await mkdir(stateFile(), { recursive: true });
    start();
    await expect(resolve('a', 'shop')).rejects.toThrow('EISDIR');
    await service.dispose();
    expect(await readdir(dirname(stateFile()))).toEqual(['state.json']);
  });

  it('the last saved file remains complete if later changes can’t be written', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    await openPage('a', 'shop');
    await restart();
    // Waits until the saved state is loaded. This works with any workspace ID, even an empty one.
    await service.getState('');
    const good = await readFile(stateFile(), 'utf8');
    await rename(dirname(stateFile()), path('aside'));
    // A plain file where the folder should be makes every write fail, while the good state file is
    // kept aside.
    await writeFile(dirname(stateFile()), '');
    await openPage('a', 'shop', 'https://b.example/');
    await expect(service.dispose()).rejects.toThrow();
    expect(warn).toHaveBeenCalled();
    await rm(dirname(stateFile()));
    await rename(path('aside'), dirname(stateFile()));
    expect(await readFile(stateFile(), 'utf8')).toBe(good);

    // The service is still usable after the failed disposal. The page from `b.example` was never
    // written but is still in memory, so the next successful save includes it.
    await openPage('a', 'shop', 'https://c.example/');
    await service.dispose();
    expect(await readFile(stateFile(), 'utf8')).toContain('https://b.example/');
  });
});
