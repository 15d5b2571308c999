/*
 * Tests how the tabs of the side panel and the pages of the browser stay in step. The real
 * PanelTabs, SidePanelStore and BrowserWorkspaceController run against a fake main process, which
 * keeps the pages of each chat and reports each change to the controller. A test acts either as
 * the user, by calling the panel, or as an agent, by changing the pages directly. It then compares
 * a short text that lists the tabs. Some effects follow later, so those expectations wait.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type {
  BrowserTab,
  BrowserWorkspaceStateSnapshot,
  ConversationWorkspaceAnswer,
} from '../../features/browser-workspace/contract/browser-workspace';
import { BrowserWorkspaceController } from './browser/browser-workspace-controller';
import { PanelTabs } from './panel-tabs';
import { SidePanelStore } from './state/rail-owner';

/**
 * The constructor's parameter can be left out, so undefined has to be removed from its type.
 */
type Workspaces = NonNullable<ConstructorParameters<typeof BrowserWorkspaceController>[0]>;

/** Simulates the browser workspaces of the main process, with one workspace for each chat. */
class Browsers {
  /**
   * Rises with each state that is built, so a state that was built earlier has a lower number,
   * even if it is delivered later.
   */
  private revision = 0;
  private tabCount = 0;
  isVisible = true;
  /**
   * The ID of a page that refuses to be closed, as a page with unsaved input might.
   */
  staying = '';
  /**
   * A test raises this number to report that an agent has shown the browser, and the next one to
   * report that the app has started. The panel reacts when the number changes, not to its value.
   */
  openRevision = 0;
  previewRevision = 0;
  private listener = (_state: BrowserWorkspaceStateSnapshot) => {};
  readonly urls = new Map<string, string>();
  readonly pages = new Map<string, { tabs: string[]; active: string | null }>();
  readonly navigateTab = vi.fn(async ({ workspaceId }: { workspaceId: string; url: string }) =>
    this.answer(workspaceId),
  );
  readonly refreshTab = vi.fn(async () => ({ success: true }));

  stateOf(workspaceId: string): BrowserWorkspaceStateSnapshot {
    // A chat that has no entry yet counts as a workspace without pages.
    const { tabs, active } = this.pages.get(workspaceId) ?? { tabs: [], active: null };
    return {
      workspaceId,
      revision: ++this.revision,
      tabs: tabs.map((tabId) => {
        // In these tests, tabs whose ID begins with “own” were opened from this chat.
        const conversationId = tabId.startsWith('own') ? workspaceId : null;
        return {
          tabId,
          url: this.urls.get(tabId) ?? `https://${tabId}.example`,
          conversationId,
        } as BrowserTab;
      }),
      activeTabId: active,
      visible: this.isVisible,
      browserOpenRevision: this.openRevision,
      previewOpenRevision: this.previewRevision,
      previewRuntime: { phase: 'running', expectedUrl: 'http://localhost:5173/', updatedAt: 't1' },
    } as BrowserWorkspaceStateSnapshot;
  }

  tell = (state: BrowserWorkspaceStateSnapshot) => this.listener(state);

  /**
   * Stores the pages first and then informs the listener. The first page becomes active unless the
   * caller names another. The state is also returned, so an answer of the bridge carries the same
   * revision as the update that came before it.
   */
  change(workspaceId: string, tabs: string[], active = tabs[0] ?? null) {
    this.pages.set(workspaceId, { tabs, active });
    const state = this.stateOf(workspaceId);
    this.tell(state);
    return state;
  }

  private answer = (workspaceId: string) =>
    ({ success: true, state: this.stateOf(workspaceId) }) as const;

  /**
   * Has just the calls that these tests need, which is why it is cast to the full type. The
   * workspace ID is the conversation ID, so a test can name a chat and its workspace alike.
   */
  readonly bridge = {
    onStateChanged: (listener: typeof this.listener) => {
      this.listener = listener;
      return () => {};
    },
    onPreviewStateChanged: () => () => {},
    resolveForConversation: vi.fn(
      async ({ conversationId }): Promise<ConversationWorkspaceAnswer> => ({
        ...this.answer(conversationId),
        workspaceId: conversationId,
      }),
    ),
    rebindConversationToProject: vi.fn(),
    getState: async (id: string) => this.answer(id),
    activateTab: async ({ workspaceId, tabId }: { workspaceId: string; tabId: string }) => ({
      success: true,
      state: this.change(workspaceId, this.pages.get(workspaceId)?.tabs ?? [], tabId),
    }),
    createTab: async ({ workspaceId }: { workspaceId: string }) => {
      // The count runs across all chats of a test, so page IDs don't repeat. Each test has its own
      // Browsers object and starts again at new1.
      const tabId = `new${++this.tabCount}`;
      const { tabs } = this.pages.get(workspaceId) ?? { tabs: [] };
      return { success: true, state: this.change(workspaceId, [...tabs, tabId], tabId) };
    },
    setVisible: vi.fn(async ({ workspaceId }: { workspaceId: string }) => this.answer(workspaceId)),
    // Asked before a page is closed. The answer "stays" must keep both the page and its tab.
    leaveTab: async ({ tabId }: { tabId: string }) => ({ stays: tabId === this.staying }),
    closeTab: async ({ workspaceId, tabId }: { workspaceId: string; tabId: string }) => {
      const { tabs } = this.pages.get(workspaceId) ?? { tabs: [] };
      const left = tabs.filter((id) => id !== tabId);
      return { success: true, state: this.change(workspaceId, left) };
    },
    reorderTabs: async ({ workspaceId, tabIds }: { workspaceId: string; tabIds: string[] }) => ({
      success: true,
      state: this.change(workspaceId, tabIds),
    }),
    navigateTab: this.navigateTab,
    refreshTab: this.refreshTab,
  } as unknown as Workspaces;
}

let browsers: Browsers;
let browser: BrowserWorkspaceController;
let tabs: PanelTabs;

/**
 * The browser and the rail are separate objects, and both have to be moved to the chat. Waiting
 * for the workspace makes sure that the pages of the chat are known before a test looks at the
 * tabs.
 */
async function enter(chat: string): Promise<void> {
  browser.enter({ conversationKey: chat, projectId: 'shop', projectPath: '/shop' }, chat);
  tabs.rail.enter('shop', chat, chat);
  await browser.whenResolved();
}

beforeEach(async () => {
  // Storage in memory that is new for each test, so no tabs are left over from the previous one.
  const texts = new Map<string, string>();
  browsers = new Browsers();
  browser = new BrowserWorkspaceController(browsers.bridge);
  tabs = new PanelTabs(
    new SidePanelStore({
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: () => {},
    }),
    browser,
  );
  tabs.follow();
  await enter('a');
});

/**
 * Lists the tabs of the side panel, for example as "files page1*". A tab with a web page is listed by the page's ID.
 * The star marks the active tab.
 */
function describeTabs(): string {
  const { tabInstances, activeInstanceId } = tabs.rail.current.rail;
  return tabInstances
    .map(({ tabId, browserTabId, instanceId }) => {
      // A browser tab can exist without a page and is then listed as "none".
      const name = tabId === 'browser' ? (browserTabId ?? 'none') : tabId;
      return name + (instanceId === activeInstanceId ? '*' : '');
    })
    .join(' ');
}
const instanceOf = (page: string) =>
  tabs.rail.current.rail.tabInstances.find((one) => one.browserTabId === page)?.instanceId ?? '';
/**
 * These are the pages in the order of the browser, which can differ from the panel for a moment
 * after a change.
 */
const pages = () => browser.getView().workspace?.tabs.map(({ tabId }) => tabId);

it('each new browser tab in the side panel has a page of its own, which is closed with the tab', async () => {
  await tabs.create('files');
  await tabs.create('browser');
  // Two requests at the same moment add one tab, not two: new2 appears, but new3 doesn't.
  await Promise.all([tabs.create('browser'), tabs.create('browser')]);
  expect(describeTabs()).toBe('files new1 new2*');
  // The files tab isn't named here and ends up behind the two that are.
  tabs.reorder([instanceOf('new2'), instanceOf('new1')]);
  await vi.waitFor(() => expect(pages()).toEqual(['new2', 'new1']));
  // The page new1 refuses to close, so its tab must survive, while new2 goes away together with
  // its page.
  browsers.staying = 'new1';
  await tabs.close(instanceOf('new1'));
  await tabs.close(instanceOf('new2'));
  await vi.waitFor(() => expect(pages()).toEqual(['new1']));
  expect(describeTabs()).toBe('new1* files');
});

it('the side panel shows a tab for each page that an agent opens, until the page is closed', async () => {
  await tabs.create('browser');
  browsers.change('a', ['new1', 'beside']);
  expect(describeTabs()).toBe('new1* beside');
  browsers.change('a', ['new1', 'beside', 'other'], 'other');
  browsers.change('a', ['beside', 'other'], 'beside');
  expect(describeTabs()).toBe('beside* other');
  // Closing the last page leaves one browser tab without a page. The next page takes over that tab
  // instead of adding another.
  browsers.change('a', []);
  expect(describeTabs()).toBe('none*');
  browsers.change('a', ['next']);
  expect(describeTabs()).toBe('next*');
});

it('the side panel opens when an agent shows the browser, and closes when the agent hides it', async () => {
  await tabs.create('files');
  browsers.change('a', ['own1', 'own2']);
  tabs.rail.setAllCollapsed(true);
  // The raised number tells the panel that an agent has shown the browser. The panel must expand
  // and select own2, which is the active page.
  browsers.openRevision = 1;
  browsers.change('a', ['own1', 'own2'], 'own2');
  expect(describeTabs()).toBe('files own1 own2*');
  expect(tabs.rail.current.rail.allCollapsed).toBe(false);
  await vi.waitFor(() => expect(browsers.bridge.setVisible).toHaveBeenCalledTimes(1));

  tabs.rail.openTab('files');
  // The open number is still 1, so this update is no new request and must not take the user away
  // from the files tab.
  browsers.change('a', ['own1', 'own2'], 'own2');
  expect(describeTabs()).toBe('files* own1 own2');
  tabs.rail.openTab('browser', 'own2');
  // The browser tab is selected when the agent hides the browser, so the whole panel collapses.
  browsers.isVisible = false;
  browsers.change('a', ['own1', 'own2'], 'own2');
  expect(tabs.rail.current.rail.allCollapsed).toBe(true);
});

it('the side panel contains only the browser tabs of the chat on screen', async () => {
  await tabs.create('browser');
  // This page isn't marked as opened from the chat b, so b gets no tab for it. The update also
  // arrives while a is on screen and must not change the tabs of a.
  browsers.change('b', ['elsewhere']);
  await enter('b');
  expect(describeTabs()).toBe('');
  // The page of a disappears while b is on screen. On return, a still has its browser tab, now
  // without a page.
  browsers.change('a', []);
  await enter('a');
  expect(describeTabs()).toBe('none*');
});

it('if the side panel has lost its tabs in a crash, it gets a new tab for each page of the chat', async () => {
  // Nothing is stored for b, so its tabs are rebuilt from the pages. Only the two that were opened
  // from b count, and the panel stays collapsed because nobody asked to see it.
  browsers.change('b', ['elsewhere', 'own1', 'own2']);
  await enter('b');
  expect(describeTabs()).toBe('own1* own2');
  expect(tabs.rail.current.rail.allCollapsed).toBe(true);
});

it('a link opens in the visible browser tab, but never in a tab of another chat', async () => {
  browsers.change('b', ['of another chat']);
  await enter('b');
  // The existing page belongs to another chat, so the link gets a new tab. The second link then
  // finds new1 on screen and navigates it, which gives exactly one call.
  await tabs.openPage('http://localhost:3000');
  expect(describeTabs()).toBe('new1*');
  await tabs.openPage('http://localhost:4000');
  expect(browsers.navigateTab.mock.calls).toEqual([
    [{ workspaceId: 'b', tabId: 'new1', url: 'http://localhost:4000' }],
  ]);
  // The workspace of c hasn't been resolved yet, and the rail is still on b. The link must be
  // refused, or it would open in the wrong chat.
  browser.enter({ conversationKey: 'c', projectId: null, projectPath: null }, 'c');
  expect(await tabs.openPage('http://localhost:3000')).toBe(false);
});

it('a new chat keeps its browser tabs when the user sends the first message', async () => {
  const enterAs = (conversationKey: string, sessionKey: string) =>
    browser.enter({ conversationKey, projectId: 'shop', projectPath: '/shop' }, sessionKey);
  enterAs('draft:shop', 'new');
  // The session key is still "new" while the conversation changes from the draft to c. This marks
  // c as the continuation of the draft, so the draft's ID is sent along. A different session key
  // sends null.
  enterAs('c', 'new');
  enterAs('draft:shop', 'newer');
  enterAs('a', 'a');
  // The last four calls are the ones made here. The setup has already made one for the chat a.
  const asked = vi.mocked(browsers.bridge.resolveForConversation).mock.calls.slice(-4);
  expect(asked.map(([{ conversationId, draftId }]) => [conversationId, draftId])).toEqual([
    ['draft:shop', null],
    ['c', 'draft:shop'],
    ['draft:shop', null],
    ['a', null],
  ]);
});

it('the side panel ignores outdated browser updates that arrive after newer updates', async () => {
  // Built before the change below but delivered after it, so its revision is lower and it must be
  // dropped.
  const late = browsers.stateOf('a');
  browsers.change('a', ['one']);
  browsers.tell(late);
  expect(pages()).toEqual(['one']);

  const { resolveForConversation } = browsers.bridge;
  // Replaced as soon as the promise is created, because its function runs at once. The test can
  // then answer whenever it wants.
  let answerSlowly = (_answer: ConversationWorkspaceAnswer) => {};
  vi.mocked(resolveForConversation).mockReturnValueOnce(
    new Promise((resolve) => {
      answerSlowly = resolve;
    }),
  );
  const first = enter('slow');
  await enter('b');
  // This state is built last and has the highest revision, so the revision can't reveal that it is
  // outdated. It has to be ignored because the user has moved on to b.
  answerSlowly({ success: true, workspaceId: 'slow', state: browsers.stateOf('slow') });
  await first;
  expect(browser.getView().workspace?.workspaceId).toBe('b');
});

it('if the browser tabs of a chat belong to the chat’s previous folder, the user can open new tabs for the current folder', async () => {
  const conflict = {
    success: false,
    code: 'workspace_binding_conflict',
    error: 'It belongs to /old.',
    boundProjectPath: '/old',
    requestedProjectPath: '/shop',
  } as const;
  const { resolveForConversation, rebindConversationToProject } = browsers.bridge;
  // Applies to the next call only, which is the one that enter makes.
  vi.mocked(resolveForConversation).mockResolvedValueOnce(conflict);
  await enter('moved');
  expect(browser.getView()).toMatchObject({
    workspace: null,
    bindingConflict: { boundProjectPath: '/old', canRebind: true },
  });
  // There is no workspace to hold a page, so the new tab stays empty until the conflict is solved.
  await tabs.create('browser');
  expect(describeTabs()).toBe('none*');

  // Prepares the page of the new workspace. The chat isn't bound to it yet, so the panel doesn't
  // show the page.
  browsers.change('new', ['page']);
  vi.mocked(rebindConversationToProject).mockResolvedValueOnce({
    success: true,
    workspaceId: 'new',
    state: browsers.stateOf('new'),
  });
  await browser.rebindToCurrentProject();
  // The old folder is sent too, so that the main process can tell which binding the user agreed to
  // replace.
  expect(rebindConversationToProject).toHaveBeenCalledWith({
    conversationId: 'moved',
    projectId: 'shop',
    projectPath: '/shop',
    expectedBoundProjectPath: '/old',
  });
  expect(browser.getView().bindingConflict).toBeNull();
  expect(describeTabs()).toBe('page*');
});

it('the preview opens once each time the project’s app starts', async () => {
  browsers.change('a', []);
  expect(describeTabs()).toBe('');
  // The number goes from 0 to 1, which opens the preview in a new tab. The update after that
  // repeats 1 and must open nothing.
  browsers.previewRevision = 1;
  browsers.change('a', []);
  await vi.waitFor(() => expect(describeTabs()).toBe('new1*'));
  browsers.change('a', ['new1']);
  expect(browsers.navigateTab).not.toHaveBeenCalled();
  // The app has started again, but the page new1 is at another address, so the preview gets a tab
  // of its own, new2.
  browsers.previewRevision = 2;
  browsers.change('a', ['new1']);
  await vi.waitFor(() => expect(describeTabs()).toBe('new1 new2*'));
  browsers.urls.set('new1', 'http://127.0.0.1:5173/cart');
  browsers.previewRevision = 3;
  browsers.change('a', ['new1', 'new2'], 'new2');
  await vi.waitFor(() => expect(describeTabs()).toBe('new1* new2'));
  expect(browsers.navigateTab).not.toHaveBeenCalled();

  browsers.urls.set('new2', '');
  browsers.change('a', ['new1', 'new2'], 'new1');
  // The active tab new1 shows a page of the preview, yet the site opens in new2, so that page
  // isn't replaced.
  await tabs.openSite('http://shop.localhost:9000/');
  expect(browsers.navigateTab.mock.lastCall?.[0]).toMatchObject({ tabId: 'new2' });
});

it('the tab of a published app is only reloaded when another version is live', () => {
  browsers.change('a', ['new1']);
  // The first r1 is only remembered, and the second changes nothing. The first r2 differs from r1
  // and reloads the page, and the last one is already known.
  for (const version of ['r1', 'r1', 'r2', 'r2']) tabs.showVersion('new1', version);
  expect(browsers.refreshTab).toHaveBeenCalledOnce();
});

it('restoring an archived chat starts its development server again', () => {
  const place = { conversationKey: 'a', projectId: 'shop', projectPath: '/shop' };
  const { resolveForConversation } = browsers.bridge;
  // Removes the call that the setup made for the same chat, so the counts below start at zero.
  vi.mocked(resolveForConversation).mockClear();
  browser.enter(place, 'a', true);
  expect(resolveForConversation).not.toHaveBeenCalled();
  // Only the third argument differs from the call before, from true to false, and that is enough
  // to ask for the workspace. Repeating the same call must not ask again.
  browser.enter(place, 'a', false);
  browser.enter(place, 'a', false);
  expect(resolveForConversation).toHaveBeenCalledOnce();
});
