import type { EventChannel } from '../../../shared/channels/channel';
import {
  BROWSER_WORKSPACE_IPC,
  type BrowserWorkspaceStateSnapshot,
} from '../contract/browser-workspace';
import type { BrowserWorkspacePersistence, SavedEnvRecords } from './browser-workspace-persistence';
import type { BrowserWorkspaceRecord } from './browser-workspace-types';
import { BrowserWorkspaceConversationMap } from './conversation-map';
import { GuestLifecycle } from './guest-lifecycle';
import { isPreviewAddressTaken } from './preview-addresses';
import { SaveQueue } from './save-queue';
import { buildBrowserWorkspaceStateSnapshot } from './workspace-records';

/** Sends an event to the main window. Does nothing if there is no window. */
export type SendToWindow = <Args extends readonly unknown[]>(
  channel: EventChannel<Args>,
  ...args: Args
) => unknown;

/** Restores the data of previews at startup, and returns this data when it has to be saved. */
export interface PreviewPersistence {
  /** Called with the saved data before the workspaces are used. */
  restore(saved: SavedEnvRecords, workspaces: readonly BrowserWorkspaceRecord[]): Promise<void>;
  toRecords(): SavedEnvRecords;
}

/** The current state of all browser workspaces. Changes are saved to disk and sent to the window. */
export class WorkspaceState {
  readonly workspaces = new Map<string, BrowserWorkspaceRecord>();
  readonly conversations = new BrowserWorkspaceConversationMap();
  readonly lifecycle = new GuestLifecycle();
  /** Resolves when the saved workspaces have been loaded. If they can't be read, the file is never overwritten. */
  readonly ready: Promise<void>;
  private isLoaded = false;
  private revision = 0;
  private readonly chatsOnScreen = new Map<string, string>();
  /** The workspace of the visible chat. */
  private currentWorkspaceId = '';
  private readonly saving = new SaveQueue(() => this.write());

  constructor(
    private readonly persistence: BrowserWorkspacePersistence,
    private readonly send: SendToWindow,
    private readonly previewMemory: () => PreviewPersistence,
  ) {
    this.ready = this.load();
    this.ready.catch((error) => {
      console.error('[browser-workspace] The saved tabs could not be read:', error);
    });
  }

  getWorkspace = (workspaceId: string): BrowserWorkspaceRecord | undefined =>
    this.workspaces.get(workspaceId);

  /** Returns the chat that was last open next to the workspace. New tabs in the workspace belong to this chat. */
  chatOf = (workspaceId: string): string | null => this.chatsOnScreen.get(workspaceId) ?? null;
  setVisibleChat = (workspaceId: string, conversationId: string): void => {
    for (const [otherId, chat] of this.chatsOnScreen) {
      if (chat === conversationId) this.chatsOnScreen.delete(otherId);
    }
    this.chatsOnScreen.set(workspaceId, conversationId);
    const previousId = this.currentWorkspaceId;
    this.currentWorkspaceId = workspaceId;
    const tabId = this.getWorkspace(previousId)?.activeTabId;
    if (previousId !== workspaceId && tabId) this.lifecycle.notify(previousId, tabId);
  };
  isCurrent = (workspaceId: string): boolean => workspaceId === this.currentWorkspaceId;

  schedulePersist = (): void => this.saving.schedule();

  /** Waits until all changes have been saved. Throws an error if that fails. */
  flushPersist = (): Promise<void> => this.saving.flush();

  buildStateSnapshot = (workspaceId: string): BrowserWorkspaceStateSnapshot => {
    const workspace = this.workspaces.get(workspaceId);
    if (!workspace) throw new Error(`Unknown workspace ${workspaceId}`);
    return {
      ...buildBrowserWorkspaceStateSnapshot(workspace),
      isPreviewReplaced: isPreviewAddressTaken(workspace, this.workspaces.values()),
      revision: ++this.revision,
    };
  };

  emitStateChanged = (workspaceId: string, change: Partial<BrowserWorkspaceStateSnapshot> = {}) => {
    if (!this.workspaces.has(workspaceId)) return;
    const snapshot = { ...this.buildStateSnapshot(workspaceId), ...change };
    this.send(BROWSER_WORKSPACE_IPC.stateChanged, snapshot);
  };

  private async load(): Promise<void> {
    const { workspaces, ...savedData } = await this.persistence.read();
    for (const workspace of workspaces) this.workspaces.set(workspace.workspaceId, workspace);
    this.conversations.hydrate(
      savedData.conversationWorkspaceMap,
      savedData.conversationWorkspaceAccessedAt,
      savedData.restingConversations,
    );
    this.forgetOldChats();
    this.isLoaded = true;
    await this.previewMemory().restore(savedData, workspaces);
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
