import { randomUUID } from 'node:crypto';
import { replaceOrigin, sameLoopbackOrigin } from '../../../shared/loopback-url';
import type { GuestContents } from '../../../shell';
import { isBlankBrowserUrl, normalizeAndValidateBrowserUrl } from '../contract/browser-url';
import type { BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';
import {
  type BrowserTabRecord,
  type BrowserWorkspaceRecord,
  NEW_TAB_TITLE,
} from './browser-workspace-types';
import { PAGE_ASKS, type PageActor } from './guest/page-use';
import type { WorkspaceGuests } from './guest-contract';
import type { GuestLifecycle } from './guest-lifecycle';

/** What the tabs ask of the service that holds their workspaces. */
export interface TabsOwner {
  /** The saved workspaces are read. */
  readonly ready: Promise<unknown>;
  readonly lifecycle: Pick<GuestLifecycle, 'notify'>;
  getWorkspace(workspaceId: string): BrowserWorkspaceRecord | undefined;
  /** For whom a tab is opened. */
  chatOf(workspaceId: string): string | null;
  buildStateSnapshot(workspaceId: string): BrowserWorkspaceStateSnapshot;
  schedulePersist(): void;
  emitStateChanged(workspaceId: string): void;
}

type StateAnswer = Promise<BrowserWorkspaceStateSnapshot | null>;

const now = () => new Date().toISOString();
const NEVER = new Date(0).toISOString();

/** An address that no tab may open gives a blank one. */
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

/** What the user does with the tabs of a workspace. A workspace that is gone answers null. */
export class WorkspaceTabs {
  constructor(
    private readonly owner: TabsOwner,
    private readonly guests: WorkspaceGuests,
  ) {}

  /** Whoever sees a workspace sees a tab of it. The caller gets the state; nobody else is told. */
  async setVisible(workspaceId: string, visible: boolean): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    workspace.visible = visible;
    if (visible) this.ensureActiveTab(workspace);
    else for (const { tabId } of workspace.tabs) this.owner.lifecycle.notify(workspaceId, tabId);
    return this.changed(workspace, { isTold: false });
  }

  /** For the chat on screen, unless the tab comes from a page of another one. */
  async createTab(workspaceId: string, url = '', activate = true, source?: string): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    const chat = workspace.tabs.find(({ tabId }) => tabId === source)?.conversationId;
    const tab = this.addTab(workspace, url, chat ?? this.owner.chatOf(workspaceId));
    if (activate) this.setActive(workspace, tab.tabId);
    return this.changed(workspace);
  }

  /** The caller writes and tells. */
  addTab(workspace: BrowserWorkspaceRecord, url: string, chat: string | null): BrowserTabRecord {
    const tab = createRegularTabRecord(url, chat);
    // Its guest may have to start a browser first.
    tab.isLoading = tab.url !== '';
    workspace.tabs.push(tab);
    return tab;
  }

  async closeTab(workspaceId: string, tabId: string): StateAnswer {
    const workspace = await this.find(workspaceId);
    if (!workspace) return null;
    const place = workspace.tabs.findIndex((tab) => tab.tabId === tabId);
    if (place < 0) return this.owner.buildStateSnapshot(workspaceId);
    const [closed] = workspace.tabs.splice(place, 1);
    if (workspace.activeTabId === tabId) {
      // Chats in one folder share its browser: what follows is no page of another one.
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

  /** Lets the page ask before its tab is closed. False where it stays. */
  async leaveTab(workspaceId: string, tabId: string): Promise<boolean> {
    const workspace = await this.find(workspaceId);
    const stopShowing = this.guests.get(workspaceId, tabId)?.on('leave-asked', () => {
      if (!workspace) return;
      this.setActive(workspace, tabId);
      workspace.browserOpenRevision++;
      this.changed(workspace);
    });
    const isLeft = await this.guests.leave(workspaceId, tabId, 'user');
    stopShowing?.();
    return isLeft;
  }

  /**
   * A page that can't be loaded says so on its tab; an address that can't be opened throws. Without an
   * actor it is for whoever has used the page last.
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
      this.guests.blank(workspaceId, tab);
    } else {
      // A blank tab is anybody's.
      if (isBlankBrowserUrl(tab.url)) tab.conversationId = this.owner.chatOf(workspaceId);
      const guest = await this.guests.ensure(workspaceId, tabId);
      await this.guests.emulate(workspaceId, tabId, null).catch(() => {});
      await this.guests.load(workspace, tab, guest, url, actor);
      // It may have been removed while its page was loading.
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
    // What an agent has tried the page at is not how its user wants it.
    await this.guests.emulate(workspaceId, tabId, null).catch(() => {});
    const loaded = await this.guests.load(workspace, tab, guest, tab.url, actor);
    // Whoever has asked for another page since then gets that one, and whoever stays wanted to.
    if (!loaded.ok && !['navigation_superseded', PAGE_ASKS.code].includes(loaded.error.code)) {
      throw new Error(loaded.error.message);
    }
  }

  /** Its pages would stay as they are, and look as if they were alive. */
  followServer(workspaceId: string, from: string, to: string): void {
    const [left, there] = [new URL(from), new URL(to)];
    const workspace = this.owner.getWorkspace(workspaceId);
    for (const tab of workspace?.tabs ?? []) {
      const page = URL.parse(tab.url);
      // Another program may have answered there until now.
      const isThere = page && sameLoopbackOrigin(page, there);
      if (!page || !(isThere || sameLoopbackOrigin(page, left))) continue;
      // At once: the window looks for the app's tab as soon as it hears that it runs.
      if (!isThere) tab.url = replaceOrigin(there, page);
      // Without a guest its page comes once somebody wants to see it.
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
    const { workspaceId, activeTabId: left } = workspace;
    workspace.activeTabId = tabId;
    const tab = tabOf(workspace, tabId);
    if (tab) tab.lastActiveAt = now();
    if (left && left !== tabId) this.owner.lifecycle.notify(workspaceId, left);
  }

  /** Chats in one folder share its browser, but don't show each other's pages. */
  private ensureActiveTab(workspace: BrowserWorkspaceRecord): void {
    const { workspaceId, activeTabId, tabs } = workspace;
    const chat = this.owner.chatOf(workspaceId);
    const isFree = ({ conversationId, url }: BrowserTabRecord) =>
      conversationId === chat || conversationId === null || isBlankBrowserUrl(url);
    const active = activeTabId && tabOf(workspace, activeTabId);
    if (active && isFree(active)) return;
    const tab = tabs.find(isFree) ?? this.addTab(workspace, '', chat);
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
