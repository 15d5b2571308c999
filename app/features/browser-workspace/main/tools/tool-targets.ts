import type { BrowserState } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { withAbortSignal } from '../../../../../base/common/deadline';
import type { GuestContents } from '../../../../shell';
import { type BrowserError, isBlankBrowserUrl } from '../../contract/browser-url';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { touch } from '../guest/tab-state';
import type { WorkspaceGuests } from '../guest-contract';
import { createRegularTabRecord, type TabsOwner } from '../workspace-tabs';
import { ActionTime } from './action-time';
import { browserToolError, NOT_OPEN } from './tool-errors';

/** For whom a call is, and on which tab; without one it is the chat's own. */
export interface TabCall {
  conversationId: string;
  tabId?: string;
}

/** The page is there, or the error says why not. */
export type PreparedTarget = { tab: BrowserTabRecord; url: string } & (
  | { guest: GuestContents; error: null }
  | { guest?: GuestContents; error: BrowserError }
);

/** How long a tab may take until its guest has come to its address. */
const ARRIVAL_MS = 10_000;

const findTab = ({ tabs }: BrowserWorkspaceRecord, id: string | null | undefined) =>
  tabs.find(({ tabId }) => tabId === id);

const noteSelected = (tab: BrowserTabRecord) => {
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

/** Which tab an agent means, and what it is told of it. */
export class ToolTargets {
  constructor(
    private readonly owner: Pick<
      TabsOwner,
      'chatOf' | 'lifecycle' | 'schedulePersist' | 'emitStateChanged'
    >,
    readonly guests: WorkspaceGuests,
  ) {}

  /**
   * Chats in one folder share its browser. The tab that the user has before them is another chat's
   * then, and stays as it is.
   */
  tabOfChat(workspace: BrowserWorkspaceRecord, chat: string): BrowserTabRecord | undefined {
    const active = findTab(workspace, workspace.activeTabId);
    const isFree = active && (active.conversationId === null || isBlankBrowserUrl(active.url));
    const isMeant = active?.conversationId === chat || (isFree && this.isBeside(workspace, chat));
    if (isMeant) return active;
    return workspace.tabs
      .filter(({ conversationId }) => conversationId === chat)
      .sort((one, other) => other.lastActiveAt.localeCompare(one.lastActiveAt))[0];
  }

  tabOfCall = (
    workspace: BrowserWorkspaceRecord,
    { conversationId, tabId }: TabCall,
  ): BrowserTabRecord | undefined =>
    tabId ? findTab(workspace, tabId) : this.tabOfChat(workspace, conversationId);

  /** The browser is seen, and the call's tab is there. Tells nobody yet. */
  show(workspace: BrowserWorkspaceRecord, call: TabCall): BrowserTabRecord {
    workspace.visible = true;
    const { conversationId: chat, tabId } = call;
    const own = this.tabOfChat(workspace, chat) ?? (tabId ? null : this.addTab(workspace, chat));
    const tab = tabId ? findTab(workspace, tabId) : own;
    if (!tab) throw new Error('Browser workspace has no active tab.');
    // Another one that the agent looks into stays in the background.
    if (tab === own) noteSelected(tab);
    touch(workspace);
    return tab;
  }

  /** The chat's tab from now on. The user sees it, unless they have another chat there. */
  reveal(workspace: BrowserWorkspaceRecord, tab: BrowserTabRecord, chat: string): void {
    noteSelected(tab);
    if (!this.isBeside(workspace, chat)) return;
    const { workspaceId, activeTabId: left } = workspace;
    workspace.activeTabId = tab.tabId;
    workspace.browserOpenRevision++;
    if (left && left !== tab.tabId) this.owner.lifecycle.notify(workspaceId, left);
    this.owner.emitStateChanged(workspaceId);
  }

  /** Shows the tab and waits for its page; a blank tab has none. */
  async prepare(workspace: BrowserWorkspaceRecord, call: TabCall, signal?: AbortSignal) {
    const tab = this.show(workspace, call);
    const { workspaceId } = workspace;
    const isBlank = isBlankBrowserUrl(tab.url);
    const guest = isBlank
      ? undefined
      : await withAbortSignal(() => this.guests.ensure(workspaceId, tab.tabId), signal);
    if (guest) await this.whenArrived(tab, guest, signal);
    this.tell(workspace);
    return { tab, guest };
  }

  async prepareInteraction(
    workspace: BrowserWorkspaceRecord,
    call: TabCall,
    signal?: AbortSignal,
  ): Promise<PreparedTarget> {
    const { tab, guest } = await this.prepare(workspace, call, signal);
    if (!guest) return { tab, url: tab.url, error: NOT_OPEN };
    const url = guest.url() || tab.url;
    const error = validateInteractionUrl(url);
    return error ? { tab, guest, url, error } : { tab, guest, url, error: null };
  }

  tell({ workspaceId }: BrowserWorkspaceRecord): void {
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

  /** Nobody sees another chat beside this browser. */
  isBeside({ workspaceId }: BrowserWorkspaceRecord, chat: string): boolean {
    const shown = this.owner.chatOf(workspaceId);
    return shown === null || shown === chat;
  }

  private addTab(workspace: BrowserWorkspaceRecord, chat: string): BrowserTabRecord {
    const tab = createRegularTabRecord('', chat);
    workspace.tabs.push(tab);
    if (this.isBeside(workspace, chat)) workspace.activeTabId = tab.tabId;
    return tab;
  }

  /** What the guest shows before is an empty page, or the one that had to go. */
  private async whenArrived(tab: BrowserTabRecord, guest: GuestContents, signal?: AbortSignal) {
    const time = new ActionTime(ARRIVAL_MS);
    const isOnItsWay = () => tab.isLoading && !tab.viewReady;
    while (isOnItsWay() && time.leftMs > 0 && !signal?.aborted && !guest.isDestroyed()) {
      await time.pause(signal);
    }
  }
}

export const unavailableState = (conversationId: string): BrowserState => ({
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
