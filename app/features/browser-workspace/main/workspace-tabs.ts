import { randomUUID } from 'node:crypto';
import { combineOriginAndPath, sameLoopbackOrigin } from '../../../shared/loopback-url';
import type { GuestContents } from '../../../shell';
import { isBlankBrowserUrl, normalizeAndValidateBrowserUrl } from '../contract/browser-url';
import type { BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';
import {
  type BrowserTabRecord,
  type BrowserWorkspaceRecord,
  NEW_TAB_TITLE,
} from './browser-workspace-types';
import { PAGE_ASKS_TO_STAY, type PageActor } from './guest/page-use';
import type { GuestPageRegistry } from './guest-contract';
import type { GuestLifecycle } from './guest-lifecycle';

/** The functions of the workspace state that the tabs need. */
export interface TabsOwner {
  /** Resolves when the saved workspaces have been loaded. */
  readonly ready: Promise<unknown>;
  readonly lifecycle: Pick<GuestLifecycle, 'notify'>;
  getWorkspace(workspaceId: string): BrowserWorkspaceRecord | undefined;
  /** Returns the chat to which new tabs belong. */
  chatOf(workspaceId: string): string | null;
  buildStateSnapshot(workspaceId: string): BrowserWorkspaceStateSnapshot;
  schedulePersist(): void;
  emitStateChanged(workspaceId: string): void;
}

type StateAnswer = Promise<BrowserWorkspaceStateSnapshot | null>;

const now = () => new Date().toISOString();
const NEVER = new Date(0).toISOString();

/** Creates a tab. It is blank if the address is invalid. */
export function createRegularTabRecord(
  address: string,
  conversationId: string | null,
): BrowserTabRecord {
  const url = normalizeAndValidateBrowserUrl(address).url ?? '';
  return {
    tabId: `tab_${randomUUID()}`,
    url,
    title: url || NEW_TAB_TITLE,
    faviconUrl: null,
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
    lastActiveAt: NEVER,
    loadErrorCode: '',
    loadErrorMessage: '',
    viewReady: false,
    conversationId,
  };
}

/**
 * Implements what users can do with the tabs of a workspace. The methods return null if the workspace doesn't exist.
 */
export class WorkspaceTabs {
  constructor(
    private readonly owner: TabsOwner,
    private readonly guests: GuestPageRegistry,
  ) {}

  /**
   * Shows or hides the workspace. A visible workspace always has an active tab. The new state is only returned, and
   * not sent to the window.
   */
  async setVisible(workspaceId: string, visible: boolean): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    workspace.visible = visible;
    if (visible) this.ensureActiveTab(workspace);
    else for (const { tabId } of workspace.tabs) this.owner.lifecycle.notify(workspaceId, tabId);
    return this.changed(workspace, { isTold: false });
  }

  /**
   * Opens a tab. It belongs to the same chat as the tab `sourceTabId` if that is specified, and otherwise to the
   * visible chat.
   */
  async createTab(
    workspaceId: string,
    url = '',
    activate = true,
    sourceTabId?: string,
  ): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    const conversationId = workspace.tabs.find(
      ({ tabId }) => tabId === sourceTabId,
    )?.conversationId;
    const tab = this.addTab(workspace, url, conversationId ?? this.owner.chatOf(workspaceId));
    if (activate) this.setActive(workspace, tab.tabId);
    return this.changed(workspace);
  }

  /** Adds a tab. The caller has to save the change and send it to the window. */
  addTab(
    workspace: BrowserWorkspaceRecord,
    url: string,
    conversationId: string | null,
  ): BrowserTabRecord {
    const tab = createRegularTabRecord(url, conversationId);
    // Marks the tab as loading, because it may take some time to start its guest page.
    tab.isLoading = tab.url !== '';
    workspace.tabs.push(tab);
    return tab;
  }

  async closeTab(workspaceId: string, tabId: string): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    const index = workspace.tabs.findIndex((tab) => tab.tabId === tabId);
    if (index < 0) return this.owner.buildStateSnapshot(workspaceId);
    const [closed] = workspace.tabs.splice(index, 1);
    if (workspace.activeTabId === tabId) {
      // The next active tab must belong to the same chat, because chats in the same folder share a browser.
      const next = workspace.tabs.find((tab) => tab.conversationId === closed?.conversationId);
      workspace.activeTabId = next?.tabId ?? null;
    }
    this.guests.unregisterTab(workspaceId, tabId);
    return this.changed(workspace);
  }

  async activateTab(workspaceId: string, tabId: string): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    const tab = tabOf(workspace, tabId);
    if (!tab) return this.owner.buildStateSnapshot(workspaceId);
    this.setActive(workspace, tabId);
    return this.changed(workspace);
  }

  async reorderTabs(workspaceId: string, tabIds: readonly string[]): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    const tabs = [...new Set(tabIds)].flatMap((tabId) => tabOf(workspace, tabId) ?? []);
    if (tabs.length !== tabIds.length || tabs.length !== workspace.tabs.length) {
      throw new Error('Tab order must include every browser tab exactly once.');
    }
    workspace.tabs = tabs;
    return this.changed(workspace);
  }

  /**
   * Lets the page ask for confirmation before its tab is closed. Returns false if the user wants to keep the tab open.
   */
  async leaveTab(workspaceId: string, tabId: string): Promise<boolean> {
    const workspace = await this.find(workspaceId);
    const stopShowing = this.guests.get(workspaceId, tabId)?.on('leave-asked', () => {
      if (!workspace) return;
      this.setActive(workspace, tabId);
      workspace.browserOpenRevision++;
      this.changed(workspace);
    });
    const isClosing = await this.guests.leave(workspaceId, tabId, 'user');
    stopShowing?.();
    return isClosing;
  }

  /**
   * Loads an address. If the page can't be loaded, the tab's state contains the error. Throws an error if the address
   * is invalid. If `actor` is null, the load counts as an action of the user or agent who used the page last.
   */
  async navigateTab(
    workspaceId: string,
    tabId: string,
    address: string,
    actor: PageActor | null = 'user',
  ): StateAnswer {
    const workspace = await this.find(workspaceId);
    const tab = workspace && tabOf(workspace, tabId);
    if (!tab) return null;
    const { url, error } = normalizeAndValidateBrowserUrl(address);
    if (error) throw new Error(error.message || 'Invalid URL');
    if (isBlankBrowserUrl(url)) {
      this.guests.makeBlank(workspaceId, tab);
    } else {
      // A blank tab can be used by any chat, and belongs to the one that opens a page in it.
      if (isBlankBrowserUrl(tab.url)) tab.conversationId = this.owner.chatOf(workspaceId);
      const guest = await this.guests.ensure(workspaceId, tabId);
      await this.guests.emulate(workspaceId, tabId, null).catch(() => {});
      await this.guests.load(workspace, tab, guest, url, actor);
      // Returns null if the workspace was removed while the page was loading.
      if (!this.owner.getWorkspace(workspaceId)) return null;
    }
    tab.lastActiveAt = now();
    return this.changed(workspace);
  }

  goBack = (workspaceId: string, tabId: string) =>
    this.move(workspaceId, tabId, (guest) => guest.canGoBack() && guest.goBack());

  goForward = (workspaceId: string, tabId: string) =>
    this.move(workspaceId, tabId, (guest) => guest.canGoForward() && guest.goForward());

  async refreshTab(workspaceId: string, tabId: string, actor: PageActor = 'user'): Promise<void> {
    const workspace = await this.find(workspaceId);
    const tab = workspace && tabOf(workspace, tabId);
    if (!tab || isBlankBrowserUrl(tab.url)) return;
    const guest = await this.guests.ensure(workspaceId, tabId);
    // Resets the viewport if an agent has changed it.
    await this.guests.emulate(workspaceId, tabId, null).catch(() => {});
    const loaded = await this.guests.load(workspace, tab, guest, tab.url, actor);
    // A load that was replaced by another one isn't an error, nor is the user's choice to stay on the page.
    if (
      !loaded.ok &&
      !['navigation_superseded', PAGE_ASKS_TO_STAY.code].includes(loaded.error.code)
    ) {
      throw new Error(loaded.error.message);
    }
  }

  /**
   * Reloads the pages of a preview after its server has started or moved to another address. Without this, they would
   * look intact, but have no connection to the server.
   */
  reloadPreviewTabs(workspaceId: string, from: string, to: string): void {
    const [previousUrl, newUrl] = [new URL(from), new URL(to)];
    const workspace = this.owner.getWorkspace(workspaceId);
    for (const tab of workspace?.tabs ?? []) {
      const page = URL.parse(tab.url);
      // Also reloads pages that are already at the new address. They may still show another program that used this
      // address before.
      const isAtNewUrl = page && sameLoopbackOrigin(page, newUrl);
      if (!page || !(isAtNewUrl || sameLoopbackOrigin(page, previousUrl))) continue;
      // Set `tab.url` before loading the page: the window finds the tab by its new URL.
      if (!isAtNewUrl) tab.url = combineOriginAndPath(newUrl, page);
      const guest = this.guests.get(workspaceId, tab.tabId);
      if (workspace && guest) void this.guests.load(workspace, tab, guest, tab.url, 'nobody');
    }
  }

  private async move(workspaceId: string, tabId: string, go: (guest: GuestContents) => unknown) {
    await this.owner.ready;
    const guest = await this.guests.ensure(workspaceId, tabId);
    this.guests.use.begin(guest, 'user');
    go(guest);
  }

  private async find(workspaceId: string): Promise<BrowserWorkspaceRecord | undefined> {
    await this.owner.ready;
    return this.owner.getWorkspace(workspaceId);
  }

  private setActive(workspace: BrowserWorkspaceRecord, tabId: string): void {
    const { workspaceId, activeTabId: previousTabId } = workspace;
    workspace.activeTabId = tabId;
    const tab = tabOf(workspace, tabId);
    if (tab) tab.lastActiveAt = now();
    if (previousTabId && previousTabId !== tabId)
      this.owner.lifecycle.notify(workspaceId, previousTabId);
  }

  /**
   * Activates another tab if the active one belongs to another chat. Chats in the same folder share a browser, but
   * don't show each other's pages.
   */
  private ensureActiveTab(workspace: BrowserWorkspaceRecord): void {
    const { workspaceId, activeTabId, tabs } = workspace;
    const chat = this.owner.chatOf(workspaceId);
    const canBeShown = ({ conversationId, url }: BrowserTabRecord) =>
      conversationId === chat || conversationId === null || isBlankBrowserUrl(url);
    const active = activeTabId && tabOf(workspace, activeTabId);
    if (active && canBeShown(active)) return;
    const tab = tabs.find(canBeShown) ?? this.addTab(workspace, '', chat);
    workspace.activeTabId = tab.tabId;
  }

  private changed(workspace: BrowserWorkspaceRecord, { isTold = true } = {}) {
    const { workspaceId } = workspace;
    workspace.updatedAt = now();
    this.owner.schedulePersist();
    if (isTold) this.owner.emitStateChanged(workspaceId);
    return this.owner.buildStateSnapshot(workspaceId);
  }
}

const tabOf = ({ tabs }: BrowserWorkspaceRecord, tabId: string): BrowserTabRecord | undefined =>
  tabs.find((tab) => tab.tabId === tabId);
