/*
 * Checks how a guest page registry binds browser pages to tabs, loads addresses into them and
 * waits for pages that the window has yet to register. Each test calls `openBrowser` for its own
 * fake shell, workspace and registry, and reads the outcome from the tab objects, which are
 * changed in place, or from the owner's mocks. A page has to be attached before it can be
 * registered, and registering it for a tab with an address starts a load that ends asynchronously.
 * The last group runs on fake timers, because its limits reach 30 seconds.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { eventually } from '../../../../../tests/eventually';
import { createFakeDesktopShell } from '../../../../shell/fake';
import type { FakeGuest, FakePage } from '../../../../shell/fake/contents';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import type { GuestPageOwner } from '../guest-contract';
import { createGuestPageRegistry } from './workspace-guests';

const partition = 'persist:browser-workspace-bws_1';

/**
 * Builds a tab without a loaded page. `hasDocument` and `isStuck` are left out, so they are
 * undefined until the code under test sets them.
 */
function createTab(tabId: string, url: string): BrowserTabRecord {
  return {
    tabId,
    url,
    title: url || 'New Tab',
    faviconUrl: null,
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
    lastActiveAt: '',
    loadErrorCode: '',
    loadErrorMessage: '',
    viewReady: false,
    conversationId: null,
  };
}

/**
 * The workspace has one tab whose address loads on registration, and a blank one that can wait for
 * a page without an address getting in the way. The returned tabs are the registry's own objects,
 * not copies.
 */
function openBrowser() {
  const shell = createFakeDesktopShell();
  const page = shell.windows.create({ title: 'Vostrel', width: 1200, height: 800 }).contents;
  const tab = createTab('tab_1', 'https://example.com/');
  const blankTab = createTab('tab_2', '');
  const workspace = { workspaceId: 'bws_1', partition, tabs: [tab, blankTab] };
  const owner = {
    images: shell.images,
    getWorkspace: (id) =>
      id === 'bws_1' ? (workspace as unknown as BrowserWorkspaceRecord) : undefined,
    sessionOf: (each) => shell.sessions.fromPartition(each.partition),
    routeWindowOpen: vi.fn(async () => {}),
    openSettings: vi.fn(),
    closeFocusedTab: vi.fn(),
    schedulePersist: vi.fn(),
    emitStateChanged: vi.fn(),
    onGuestInteraction: vi.fn(),
  } satisfies GuestPageOwner;
  const guests = createGuestPageRegistry(owner);
  // Connected before a test attaches its first guest, so that the registry knows a guest by the
  // time it is registered.
  page.on('guest-attached', (guest) => guests.onGuestAttached(guest));
  const attach = (from = partition, host: FakePage = page) =>
    host.attachGuest({ partition: from }) as FakeGuest;
  // The defaults describe a valid registration. A test overrides a single argument to provoke one
  // particular refusal, or passes a size to report the viewport.
  const register = (guest: FakeGuest, tabId = 'tab_1', caller = page, size = {}) =>
    guests.register({ workspaceId: 'bws_1', tabId, webContentsId: guest.id, ...size }, caller);
  return { shell, page, tab, blankTab, workspace, owner, guests, attach, register };
}

/**
 * Promise callbacks that are already queued, and those that they queue in turn, run before
 * `setImmediate` calls back. A load made of several awaited steps can therefore finish within one
 * call.
 */
const nextTick = () => new Promise((resolve) => setImmediate(resolve));

describe('registering a guest page', () => {
  it('loads the tab’s address once, and keeps the tab’s state up to date', async () => {
    const { attach, register, tab, owner, guests } = openBrowser();
    const guest = attach();
    register(guest);
    // Simulates the empty document with which every guest page starts.
    const address = vi.spyOn(guest, 'url').mockReturnValue('about:blank');
    // The tab already has an address and its load is still running, so this event must not copy
    // the blank address or the guest's loading state into the tab.
    guest.emit('loading-stopped');
    address.mockRestore();
    expect(tab).toMatchObject({ isLoading: true, url: 'https://example.com/' });
    await nextTick();
    expect(tab).toMatchObject({ isLoading: false, viewReady: true });

    // Discards the calls made by the first load, so that the check below covers only the second
    // registration. Registering the same guest for the same tab again just updates the viewport.
    owner.emitStateChanged.mockClear();
    register(guest, 'tab_1', guest.host, { viewportWidth: 400, viewportHeight: 300 });
    expect(owner.emitStateChanged).not.toHaveBeenCalled();
    expect(guests.getViewport('bws_1', 'tab_1')).toEqual({ width: 400, height: 300 });

    await guest.navigate('https://example.com/next');
    expect(tab).toMatchObject({ url: 'https://example.com/next', canGoBack: true });

    // Simulates a page that never finishes loading.
    const url = 'https://example.com/slow';
    // Has to be mocked before the navigation events, because the handler for a starting navigation
    // hides the document only if the guest isn't loading.
    vi.spyOn(guest, 'isLoading').mockReturnValue(true);
    vi.spyOn(guest, 'title').mockReturnValue('Slow');
    vi.spyOn(guest, 'canGoForward').mockReturnValue(true);
    guest.emit('loading-started');
    guest.emit('navigation-started', { url, isMainFrame: true, isSameDocument: false });
    guest.emit('navigated', { url, isSameDocument: false });
    expect(tab.hasDocument).not.toBe(true);
    const expectedState = { isLoading: true, hasDocument: true, title: 'Slow', canGoForward: true };
    // The document is shown 1000 ms after the navigation although loading never stops. This test
    // uses real timers, so it has to poll for that moment.
    await eventually(() => expect(tab).toMatchObject(expectedState));
    // A navigation that starts a download, and therefore doesn't replace the page.
    const download = { url: `${url}.zip`, isMainFrame: true, isSameDocument: false };
    guest.emit('navigation-started', download);
    expect(tab.hasDocument).toBe(true);
    // Unlike the start of a navigation, its completion proves that the document was replaced, so
    // the tab hides it even while the guest is loading.
    guest.emit('navigated', { url, isSameDocument: false });
    expect(tab.hasDocument).toBe(false);
  });

  it('fails if the page belongs to another window, workspace or tab', () => {
    const { shell, attach, register, guests } = openBrowser();
    const other = shell.windows.create({ title: 'Other', width: 100, height: 100 }).contents;
    const guest = attach();
    expect(() => register(guest, 'tab_9')).toThrow('Unknown tab tab_9');
    expect(() => register({ id: 999 } as FakeGuest)).toThrow('unavailable');
    expect(() => register(guest, 'tab_1', other)).toThrow('belongs to a different renderer');
    expect(() => register(attach('persist:other'))).toThrow('unexpected partition');
    register(guest);
    expect(() => register(guest, 'tab_2')).toThrow('already registered to a different tab');
    // The refused attempt for the second tab must not disturb the registration that already
    // exists.
    expect(guests.get('bws_1', 'tab_1')).toBe(guest);
  });

  it('makes the page’s links open in tabs, and prevents the page from opening windows', () => {
    const { attach, register, owner } = openBrowser();
    const guest = attach();
    register(guest);
    guest.requestNewWindow({ url: 'https://a.example/', disposition: 'background-tab' });
    guest.requestNewWindow({ url: 'https://b.example/', disposition: 'foreground-tab' });
    guest.requestNewWindow({ url: 'https://c.example/', disposition: 'other' });
    guest.requestNewWindow({ url: 'https://d.example/', hasPostBody: true });
    guest.requestNewWindow({ url: 'file:///etc/passwd' });
    // Only two of the five requests get through. The router receives just an address and whether
    // to open it in the background, so it couldn't pass on a request body.
    expect(owner.routeWindowOpen.mock.calls).toEqual([
      ['bws_1', 'tab_1', 'https://a.example/', true],
      ['bws_1', 'tab_1', 'https://b.example/', false],
    ]);
  });

  it('reports clicks and scrolling, and handles keyboard shortcuts of the application', () => {
    const { attach, register, owner } = openBrowser();
    const guest = attach();
    register(guest);
    for (const kind of ['mouseDown', 'mouseWheel', 'keyDown']) guest.emit('input', { kind });
    // The key press is missing from the result, because only pointer and scroll input count as
    // interactions here.
    expect(owner.onGuestInteraction.mock.calls.map(([, , type]) => type)).toEqual([
      'pointer',
      'scroll',
    ]);
    const press = (key: string, keyCode = 0) =>
      guest.isPreventedByListener('key-input', {
        type: 'keyDown',
        key,
        code: '',
        keyCode,
        control: process.platform !== 'darwin',
        meta: process.platform === 'darwin',
        shift: false,
        alt: false,
        isAutoRepeat: false,
      });
    expect([press(','), press('w'), press('a')]).toEqual([true, true, false]);
    // On a Cyrillic layout, the comma and W keys produce other characters, so the shortcut has to
    // be recognized by its key code. With the presses above, each shortcut runs twice.
    expect([press('б', 188), press('ц', 87), press('ф', 65)]).toEqual([true, true, false]);
    expect(owner.openSettings).toHaveBeenCalledTimes(2);
    expect(owner.closeFocusedTab).toHaveBeenCalledTimes(2);
  });

  it('is undone if the page’s process crashes, so that the tab shows an error', async () => {
    const { attach, register, tab, guests } = openBrowser();
    const guest = attach();
    register(guest);
    await nextTick();
    guest.crash();
    expect(guests.get('bws_1', 'tab_1')).toBeUndefined();
    expect(tab).toMatchObject({
      url: 'https://example.com/',
      loadErrorMessage: 'The page crashed.',
    });
    // The crashed tab kept its address, so registering a new guest loads it again and clears the
    // error.
    register(attach());
    await nextTick();
    expect(tab).toMatchObject({ loadErrorMessage: '', viewReady: true });
  });
});

describe('loading an address into a tab', () => {
  it('ends without an error if another address is loaded', async () => {
    const { attach, register, tab, guests, workspace } = openBrowser();
    const guest = attach();
    register(guest);
    const load = (url: string) =>
      guests.load(workspace as unknown as BrowserWorkspaceRecord, tab, guest, url, 'user');
    const first = load('https://one.example/');
    // Starts in the same turn as the first load. When the first one resumes, it is no longer the
    // latest for this guest, so it reports that it was replaced and leaves the tab alone.
    const second = load('https://two.example/');
    expect(await first).toMatchObject({ ok: false, error: { code: 'navigation_superseded' } });
    expect(await second).toEqual({ ok: true });
    expect(tab).toMatchObject({ url: 'https://two.example/', loadErrorMessage: '' });
  });

  it('ends only when the page has stopped loading, so that the tab has its title', async () => {
    const { attach, register, tab, guests, workspace } = openBrowser();
    const guest = attach();
    register(guest);
    await nextTick();
    const isLoading = vi.spyOn(guest, 'isLoading').mockReturnValue(true);
    const record = workspace as unknown as BrowserWorkspaceRecord;
    // Copies the tab at the moment the load ends. Checking the tab itself later would also pass if
    // the title arrived too late.
    const loaded = guests.load(record, tab, guest, 'https://example.com/next', 'agent').then(() => {
      return { ...tab };
    });
    await nextTick();
    // Has to change before the event is sent, because the handlers read the loading state and the
    // title from the guest instead of from the event.
    isLoading.mockReturnValue(false);
    vi.spyOn(guest, 'title').mockReturnValue('Next');
    guest.emit('loading-stopped');
    expect(await loaded).toMatchObject({ isLoading: false, title: 'Next' });
  });

  it('reloads the page if it already has this address', async () => {
    const { attach, register, tab, guests, workspace } = openBrowser();
    const guest = attach();
    register(guest);
    await nextTick();
    const again = guests.load(
      workspace as unknown as BrowserWorkspaceRecord,
      tab,
      guest,
      guest.url(),
      'user',
    );
    // A late event of the previous document. Comparing addresses couldn't reveal this, as both are
    // the same, so the guest has to be marked as navigating for the tab to remain in its loading
    // state.
    guest.emit('loading-stopped');
    expect(tab).toMatchObject({ isLoading: true, viewReady: false });
    await again;
    expect(tab).toMatchObject({ isLoading: false, viewReady: true });
  });

  it('keeps the address in the tab if it fails, and shows the reason', async () => {
    const { attach, register, tab, guests, workspace } = openBrowser();
    const guest = attach();
    register(guest);
    await nextTick();
    const url = 'https://gone.example/';
    guest.failures.set(url, { code: -105, description: 'ERR_NAME_NOT_RESOLVED' });
    // The numeric code arrives as text, and the name of the error serves as the message.
    expect(
      await guests.load(workspace as unknown as BrowserWorkspaceRecord, tab, guest, url, 'user'),
    ).toEqual({ ok: false, error: { code: '-105', message: 'ERR_NAME_NOT_RESOLVED' } });
    expect(tab).toMatchObject({
      url,
      title: url,
      isLoading: false,
      loadErrorCode: '-105',
      loadErrorMessage: 'ERR_NAME_NOT_RESOLVED',
    });
    // Simulates a server that is available again, so that the page can be reloaded.
    guest.failures.clear();
    // Navigates the guest directly instead of calling `guests.load`, so the error has to be
    // cleared by the navigation event.
    await guest.navigate(url);
    expect(tab).toMatchObject({ loadErrorMessage: '', viewReady: true });
    guests.makeBlank('bws_1', tab);
    // Gives events of the guest time to arrive, which must not bring the old address back.
    await nextTick();
    expect(tab).toMatchObject({ url: '', title: 'New Tab', loadErrorMessage: '' });
  });
});

describe('waiting for a tab’s guest page', () => {
  // Fake timers also replace `Date.now()`, from which the remaining waiting time is calculated.
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('returns the page that the window registers, even if its start takes long', async () => {
    const { attach, register, guests, owner, blankTab } = openBrowser();
    const early = guests.ensure('bws_1', 'tab_2');
    expect(owner.emitStateChanged).toHaveBeenCalledWith('bws_1');
    // Extends the limit from 5 to 30 seconds. The check after 5 seconds finds that creation has
    // begun and waits for the remaining 25, so the first call is still pending at 29 seconds.
    guests.onGuestRequested('bws_1');
    await vi.advanceTimersByTimeAsync(29_000);
    const late = guests.ensure('bws_1', 'tab_2');
    const guest = attach();
    register(guest, 'tab_2');
    expect(await Promise.all([early, late])).toEqual([guest, guest]);
    expect(blankTab.isLoading).toBe(false);
  });

  it('ends with an error if the page can’t be started', async () => {
    const { guests, tab, blankTab } = openBrowser();
    // Marks the tab as waiting for its page. The blank tab isn't loading, so it must not receive
    // the error.
    tab.isLoading = true;
    guests.onGuestRequested('bws_1');
    await vi.advanceTimersByTimeAsync(30_000);
    expect(tab).toMatchObject({
      isLoading: false,
      loadErrorMessage: 'The page could not be opened.',
    });
    expect(blankTab.loadErrorMessage).toBe('');
  });

  it('gives a page the full time to open, even if another page was requested before it', async () => {
    const { guests, tab } = openBrowser();
    guests.onGuestRequested('bws_1');
    await vi.advanceTimersByTimeAsync(29_000);
    tab.isLoading = true;
    guests.onGuestRequested('bws_1');
    await vi.advanceTimersByTimeAsync(29_000);
    // 58 seconds after the first request but only 29 after the second. The first request's limit
    // passed at 30 seconds and must not have failed the tab.
    expect(tab).toMatchObject({ isLoading: true, loadErrorMessage: '' });
    await vi.advanceTimersByTimeAsync(1000);
    expect(tab.loadErrorMessage).toBe('The page could not be opened.');
  });

  it.each([
    ['the window doesn’t create one', () => {}, 'timed out for tab tab_2'],
    ['the tab is closed', (guests) => guests.unregisterTab('bws_1', 'tab_2'), 'was closed before'],
    ['its workspace is removed', (guests) => guests.clearWorkspace('bws_1'), 'was removed.'],
    ['the window’s page reloads', (guests) => guests.clearAll('Reloaded.'), 'Reloaded.'],
  ] as [string, (guests: ReturnType<typeof openBrowser>['guests']) => void, string][])(
    'fails if %s',
    async (_why, change, message) => {
      const { guests, blankTab } = openBrowser();
      const waiting = [guests.ensure('bws_1', 'tab_2'), guests.ensure('bws_1', 'tab_2')];
      // Attaches the rejection handlers before the change, since some changes reject the waits at
      // once and would otherwise cause unhandled rejections.
      const failed = Promise.all(waiting.map((wait) => expect(wait).rejects.toThrow(message)));
      change(guests);
      // Only the first case needs this time. No page creation was announced, so the short limit of
      // 5 seconds applies.
      await vi.advanceTimersByTimeAsync(5000);
      await failed;
      expect(blankTab.isLoading).toBe(false);
    },
  );
});
