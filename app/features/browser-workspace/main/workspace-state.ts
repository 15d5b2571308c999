import type { EventChannel } from '../../../shared/channels/channel';
import {
  BROWSER_WORKSPACE_IPC,
  type BrowserWorkspaceStateSnapshot,
} from '../contract/browser-workspace';
import type { BrowserWorkspacePersistence, SavedEnvRecords } from './browser-workspace-persistence';
import type { BrowserWorkspaceRecord } from './browser-workspace-types';
import { BrowserWorkspaceConversationMap } from './conversation-map';
import { GuestLifecycle } from './guest-lifecycle';
import { isPreviewReplaced } from './preview-addresses';
import { SaveQueue } from './save-queue';
import { buildBrowserWorkspaceStateSnapshot } from './workspace-records';

/** Tells the main window; nobody hears it while there is none. */
export type SendToWindow = <Args extends readonly unknown[]>(
  channel: EventChannel<Args>,
  ...args: Args
) => unknown;

/** What previews remember from one run of the application to the next. */
export interface PreviewMemory {
  /** Before anybody works with the workspaces. */
  restore(saved: SavedEnvRecords, workspaces: readonly BrowserWorkspaceRecord[]): Promise<void>;
  toRecords(): SavedEnvRecords;
}

/** The workspaces as they are now: on the disk soon after each change, and in the window at once. */
export class WorkspaceState {
  readonly workspaces = new Map<string, BrowserWorkspaceRecord>();
  readonly conversations = new BrowserWorkspaceConversationMap();
  readonly lifecycle = new GuestLifecycle();
  /** The saved workspaces are there. When they can't be read, nothing is written in their place. */
  readonly ready: Promise<void>;
  private isLoaded = false;
  private revision = 0;
  private readonly chatsOnScreen = new Map<string, string>();
  /** Of the chat on screen. */
  private currentWorkspaceId = '';
  private readonly saving = new SaveQueue(() => this.write());

  constructor(
    private readonly persistence: BrowserWorkspacePersistence,
    private readonly send: SendToWindow,
    /** Asked for once the file is read. */
    private readonly previewMemory: () => PreviewMemory,
  ) {
    this.ready = this.load();
    this.ready.catch((error) => {
      console.error('[browser-workspace] The saved tabs could not be read:', error);
    });
  }

  getWorkspace = (workspaceId: string): BrowserWorkspaceRecord | undefined =>
    this.workspaces.get(workspaceId);

  /** The chat beside which the workspace was shown last: what is opened there is opened for it. */
  chatOf = (workspaceId: string): string | null => this.chatsOnScreen.get(workspaceId) ?? null;
  enterChat = (workspaceId: string, conversationId: string): void => {
    for (const [left, chat] of this.chatsOnScreen) {
      if (chat === conversationId) this.chatsOnScreen.delete(left);
    }
    this.chatsOnScreen.set(workspaceId, conversationId);
    const left = this.currentWorkspaceId;
    this.currentWorkspaceId = workspaceId;
    const tabId = this.getWorkspace(left)?.activeTabId;
    if (left !== workspaceId && tabId) this.lifecycle.notify(left, tabId);
  };
  isCurrent = (workspaceId: string): boolean => workspaceId === this.currentWorkspaceId;

  schedulePersist = (): void => this.saving.schedule();

  /** All changes so far are on the disk; fails when they could not be written. */
  flushPersist = (): Promise<void> => this.saving.flush();

  buildStateSnapshot = (workspaceId: string): BrowserWorkspaceStateSnapshot => {
    const workspace = this.workspaces.get(workspaceId);
    if (!workspace) throw new Error(`Unknown workspace ${workspaceId}`);
    return {
      ...buildBrowserWorkspaceStateSnapshot(workspace),
      isPreviewReplaced: isPreviewReplaced(workspace, this.workspaces.values()),
      revision: ++this.revision,
    };
  };

  emitStateChanged = (workspaceId: string, change: Partial<BrowserWorkspaceStateSnapshot> = {}) => {
    if (!this.workspaces.has(workspaceId)) return;
    const snapshot = { ...this.buildStateSnapshot(workspaceId), ...change };
    this.send(BROWSER_WORKSPACE_IPC.stateChanged, snapshot);
  };

  private async load(): Promise<void> {
    const { workspaces, ...saved } = await this.persistence.read();
    for (const workspace of workspaces) this.workspaces.set(workspace.workspaceId, workspace);
    this.conversations.hydrate(
      saved.conversationWorkspaceMap,
      saved.conversationWorkspaceAccessedAt,
      saved.restingConversations,
    );
    this.forgetOldChats();
    this.isLoaded = true;
    await this.previewMemory().restore(saved, workspaces);
  }

  private forgetOldChats = () => this.conversations.cleanUp((id) => this.workspaces.has(id));

  private async write(): Promise<void> {
    if (!this.isLoaded) return;
    this.forgetOldChats();
    await this.persistence.write({
      workspaces: [...this.workspaces.values()],
      ...this.conversations.toRecords(),
      ...this.previewMemory().toRecords(),
    });
  }
}
