import type { BrowserState } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { withAbortSignal } from '../../../../../base/common/deadline';
import type { GuestContents } from '../../../../shell';
import { type BrowserError, isBlankBrowserUrl } from '../../contract/browser-url';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { touch } from '../guest/tab-state';
import type { GuestPageRegistry } from '../guest-contract';
import { createRegularTabRecord, type TabsOwner } from '../workspace-tabs';
import { ActionTimeLimit } from './action-time';
import { browserToolError, NOT_OPEN_ERROR } from './tool-errors';

/** The chat and the tab of a tool call. Without a tab ID, the call uses the chat's own tab. */
export interface TabCall {
  conversationId: string;
  tabId?: string;
}

/** The tab that a tool call uses. Also contains either the tab's page, or the reason why the page can't be used. */
export type PreparedTarget = { tab: BrowserTabRecord; url: string } & (
  | { guest: GuestContents; error: null }
  | { guest?: GuestContents; error: BrowserError }
);

/** The maximum time that a tab may need to load its address after its guest page was created. */
const ARRIVAL_MS = 10_000;

const findTab = ({ tabs }: BrowserWorkspaceRecord, id: string | null | undefined) =>
  tabs.find(({ tabId }) => tabId === id);

const updateLastActive = (tab: BrowserTabRecord) => {
  tab.lastActiveAt = new Date().toISOString();
};

export function validateInteractionUrl(url: string): BrowserError | null {
  const scheme = URL.canParse(url) ? new URL(url).protocol : '';
  return scheme === 'http:' || scheme === 'https:'
    ? null
    : browserToolError(
        'browser_interaction_not_allowed',
        'Browser interactions require an active HTTP(S) page.',
      );
}

/** Finds the tab for a tool call, and describes its state to the agent. */
export class ToolTargets {
  constructor(
    private readonly owner: Pick<
      TabsOwner,
      'chatOf' | 'lifecycle' | 'schedulePersist' | 'emitStateChanged'
    >,
    readonly guests: GuestPageRegistry,
  ) {}

  /**
   * Returns the tab that the chat's agent uses by default. This isn't always the active tab: chats in the same folder
   * share a browser, so the active tab may belong to another chat.
   */
  findTabOfChat(workspace: BrowserWorkspaceRecord, chat: string): BrowserTabRecord | undefined {
    const active = findTab(workspace, workspace.activeTabId);
    const isFree = active && (active.conversationId === null || isBlankBrowserUrl(active.url));
    const isChatsTab =
      active?.conversationId === chat || (isFree && this.canChangeActiveTab(workspace, chat));
    if (isChatsTab) return active;
    return workspace.tabs
      .filter(({ conversationId }) => conversationId === chat)
      .sort((first, second) => second.lastActiveAt.localeCompare(first.lastActiveAt))[0];
  }

  findTabOfCall = (
    workspace: BrowserWorkspaceRecord,
    { conversationId, tabId }: TabCall,
  ): BrowserTabRecord | undefined =>
    tabId ? findTab(workspace, tabId) : this.findTabOfChat(workspace, conversationId);

  /**
   * Makes the browser visible, and returns the tab for a tool call. Creates a tab if necessary. Doesn't save the
   * changed workspace or send it to the window. Use `saveAndNotify` for that.
   */
  show(workspace: BrowserWorkspaceRecord, call: TabCall): BrowserTabRecord {
    workspace.visible = true;
    const { conversationId: chat, tabId } = call;
    const chatTab =
      this.findTabOfChat(workspace, chat) ?? (tabId ? null : this.addTab(workspace, chat));
    const tab = tabId ? findTab(workspace, tabId) : chatTab;
    if (!tab) throw new Error('Browser workspace has no active tab.');
    if (tab === chatTab) updateLastActive(tab);
    touch(workspace);
    return tab;
  }

  /**
   * Makes this the tab that the chat's agent uses by default. Also makes it the active tab, unless the user has another
   * chat open next to the browser.
   */
  reveal(workspace: BrowserWorkspaceRecord, tab: BrowserTabRecord, chat: string): void {
    updateLastActive(tab);
    if (!this.canChangeActiveTab(workspace, chat)) return;
    const { workspaceId, activeTabId: previousTabId } = workspace;
    workspace.activeTabId = tab.tabId;
    workspace.browserOpenRevision++;
    if (previousTabId && previousTabId !== tab.tabId)
      this.owner.lifecycle.notify(workspaceId, previousTabId);
    this.owner.emitStateChanged(workspaceId);
  }

  /** Shows the tab and waits for its guest page. A blank tab has no guest page. */
  async prepare(workspace: BrowserWorkspaceRecord, call: TabCall, signal?: AbortSignal) {
    const tab = this.show(workspace, call);
    const { workspaceId } = workspace;
    const isBlank = isBlankBrowserUrl(tab.url);
    const guest = isBlank
      ? undefined
      : await withAbortSignal(() => this.guests.ensure(workspaceId, tab.tabId), signal);
    if (guest) await this.waitForArrival(tab, guest, signal);
    this.saveAndNotify(workspace);
    return { tab, guest };
  }

  async prepareInteraction(
    workspace: BrowserWorkspaceRecord,
    call: TabCall,
    signal?: AbortSignal,
  ): Promise<PreparedTarget> {
    const { tab, guest } = await this.prepare(workspace, call, signal);
    if (!guest) return { tab, url: tab.url, error: NOT_OPEN_ERROR };
    const url = guest.url() || tab.url;
    const error = validateInteractionUrl(url);
    return error ? { tab, guest, url, error } : { tab, guest, url, error: null };
  }

  saveAndNotify({ workspaceId }: BrowserWorkspaceRecord): void {
    this.owner.schedulePersist();
    this.owner.emitStateChanged(workspaceId);
  }

  stateOf(workspace: BrowserWorkspaceRecord, tab: BrowserTabRecord | undefined): BrowserState {
    const { workspaceId, projectId, canonicalProjectPath, partition, updatedAt } = workspace;
    const viewport = tab && this.guests.getEmulation(workspaceId, tab.tabId);
    const hasGuest = tab && this.guests.get(workspaceId, tab.tabId) !== undefined;
    return {
      tabId: tab?.tabId,
      projectId,
      projectPath: canonicalProjectPath ?? '',
      conversationId: '',
      partition,
      isOpen: Boolean(hasGuest && workspace.visible),
      currentUrl: tab?.url ?? '',
      title: tab?.title ?? '',
      lastChangedAt: updatedAt,
      lastChangedBy: 'system',
      isLoading: tab?.isLoading ?? false,
      loadErrorCode: tab?.loadErrorCode ?? '',
      loadErrorMessage: tab?.loadErrorMessage ?? '',
      viewportWidth: viewport?.width ?? 0,
      viewportHeight: viewport?.height ?? 0,
    };
  }

  /**
   * Returns whether the chat may change the active tab. It may not if the user has another chat open next to the
   * browser.
   */
  canChangeActiveTab({ workspaceId }: BrowserWorkspaceRecord, chat: string): boolean {
    const visibleChat = this.owner.chatOf(workspaceId);
    return visibleChat === null || visibleChat === chat;
  }

  private addTab(workspace: BrowserWorkspaceRecord, chat: string): BrowserTabRecord {
    const tab = createRegularTabRecord('', chat);
    workspace.tabs.push(tab);
    if (this.canChangeActiveTab(workspace, chat)) workspace.activeTabId = tab.tabId;
    return tab;
  }

  /**
   * Waits until the guest page has reached the tab's address. Until then, it shows an empty page or the previous one.
   */
  private async waitForArrival(tab: BrowserTabRecord, guest: GuestContents, signal?: AbortSignal) {
    const time = new ActionTimeLimit(ARRIVAL_MS);
    const isNavigating = () => tab.isLoading && !tab.viewReady;
    while (isNavigating() && time.leftMs > 0 && !signal?.aborted && !guest.isDestroyed()) {
      await time.pause(signal);
    }
  }
}

export const createUnavailableBrowserState = (conversationId: string): BrowserState => ({
  projectId: '',
  projectPath: '',
  conversationId,
  partition: '',
  isOpen: false,
  currentUrl: '',
  title: '',
  lastChangedAt: new Date().toISOString(),
  lastChangedBy: 'system',
  isLoading: false,
  loadErrorCode: '',
  loadErrorMessage: 'Project browser context is unavailable.',
  viewportWidth: 0,
  viewportHeight: 0,
});
