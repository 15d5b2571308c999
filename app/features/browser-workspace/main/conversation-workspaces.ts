import { isSameFolder } from '../../../../base/node/canonical-path';
import { isFolder } from '../../../../base/node/is-folder';
import {
  type BrowserWorkspaceStateSnapshot,
  type ConversationWorkspaceRequest,
  type RebindRequest,
  WORKSPACE_BINDING_CONFLICT,
} from '../contract/browser-workspace';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import type { GuestPageRegistry } from './guest-contract';
import { createPreviewUrlMatcher } from './preview-addresses';
import type { PreviewService } from './previews/preview-service';
import { resolveBrowserWorkspaceKey } from './workspace-identity';
import { copyTabWithoutPage, createBrowserWorkspaceRecord } from './workspace-records';
import type { WorkspaceState } from './workspace-state';
import type { WorkspaceTabs } from './workspace-tabs';

export class BrowserWorkspaceBindingConflictError extends Error {
  readonly code = WORKSPACE_BINDING_CONFLICT;

  constructor(
    readonly boundProjectPath: string,
    readonly requestedProjectPath: string,
  ) {
    super(
      `This chat's browser workspace belongs to ${boundProjectPath}, not ${requestedProjectPath}.`,
    );
  }
}

export interface ConversationWorkspace {
  workspaceId: string;
  state: BrowserWorkspaceStateSnapshot;
}

const UNKNOWN_PROJECT = 'unknown-project';

/** Assigns each chat the browser workspace of the folder in which it works. */
export class ConversationWorkspaces {
  /**
   * Maps the IDs of moved chats to their current folders, because the tool calls of a running agent may still contain
   * the previous folder.
   */
  private readonly folders = new Map<string, string>();

  constructor(
    private readonly state: WorkspaceState,
    private readonly tabs: Pick<WorkspaceTabs, 'closeTab' | 'setVisible'>,
    private readonly guests: Pick<GuestPageRegistry, 'get' | 'move'>,
    private readonly previews: Pick<PreviewService, 'stopPreview' | 'takeOver' | 'environment'>,
  ) {}

  resolveForConversation = async (
    request: ConversationWorkspaceRequest,
  ): Promise<ConversationWorkspace> => {
    await this.state.ready;
    const { conversationId, draftId } = request;
    const wasArchived = this.state.conversations.isArchived(conversationId);
    const workspace = this.resolve(request, true);
    // Shows the chat's pending request for environment values, which was hidden while the chat was archived.
    if (wasArchived) void this.previews.environment.sendRequestToWindow(conversationId);
    for (const other of this.state.workspaces.values()) {
      if (draftId) assignDraftTabs(other, draftId, conversationId);
      const wasShown = this.state.chatOf(other.workspaceId) === conversationId;
      if (other !== workspace && (draftId || wasShown))
        this.moveTabs(conversationId, other, workspace, true);
    }
    this.state.setVisibleChat(workspace.workspaceId, conversationId);
    this.closeMovedTabs(workspace, (left, tabId) =>
      [left, workspace].every((each) => !this.guests.get(each.workspaceId, tabId)),
    );
    return this.answer(workspace);
  };

  /**
   * Closes a moved tab in its old workspace. Called when the window has registered the tab's guest page in the new
   * workspace.
   */
  closeMovedTab = (workspaceId: string, tabId: string): void => {
    const workspace = this.state.getWorkspace(workspaceId);
    const chat = workspace?.tabs.find((tab) => tab.tabId === tabId)?.conversationId;
    if (!workspace || !chat || this.workspaceOf(chat) !== workspace) return;
    this.closeMovedTabs(workspace, (_left, id) => id === tabId);
  };

  /**
   * Returns the browser workspace for an agent's tool call. Doesn't change what the user sees, because the chat may
   * not be visible. Returns null if the chat has no workspace and `isNeeded` is false.
   */
  resolveForTool = async (
    conversationId: string,
    projectPath: string | undefined,
    isNeeded: boolean,
  ): Promise<BrowserWorkspaceRecord | null> => {
    await this.state.ready;
    const current = this.workspaceOf(conversationId);
    if (!isNeeded && !projectPath?.trim()) {
      if (current) this.state.conversations.set(conversationId, current.workspaceId);
      return current ?? null;
    }
    const folder = this.folders.get(conversationId);
    const isThere = folder !== undefined && isFolder(folder);
    return this.resolve({ conversationId, projectPath: isThere ? folder : projectPath });
  };

  /** Switches the chat to the browser workspace of another folder. Open pages stay in the previous workspace. */
  rebindConversationToProject = async (request: RebindRequest): Promise<ConversationWorkspace> => {
    await this.state.ready;
    const { conversationId, projectPath, expectedBoundProjectPath, reveal = true } = request;
    const previous = this.workspaceOf(conversationId);
    const boundPath = previous?.canonicalProjectPath;
    if (!previous || !boundPath) {
      throw new Error('The browser workspace binding changed. Try opening the browser again.');
    }
    if (!isSameFolder(boundPath, expectedBoundProjectPath)) {
      throw new BrowserWorkspaceBindingConflictError(boundPath, projectPath);
    }
    const { conversations } = this.state;
    conversations.delete(conversationId);
    try {
      const projectId = request.projectId || previous.projectId;
      const workspace = this.resolve({ conversationId, projectId, projectPath });
      this.stopUnusedPreview(previous, workspace);
      if (!reveal) return this.answer(workspace);
      const { workspaceId } = workspace;
      this.state.setVisibleChat(workspaceId, conversationId);
      const state = await this.tabs.setVisible(workspaceId, true);
      if (!state) throw new Error('Failed to show the new browser workspace.');
      // Discards the chat's requests for environment values, because the values of one project must not be written to
      // the files of another one.
      this.previews.environment.requests.clear(conversationId);
      return { workspaceId, state };
    } catch (error) {
      conversations.set(conversationId, previous.workspaceId);
      this.state.schedulePersist();
      throw error;
    }
  };

  bindConversationProjectPath = async (
    conversationId: string,
    projectPath: string,
  ): Promise<void> => {
    this.folders.set(conversationId, projectPath);
    await this.state.ready;
    const previous = this.workspaceOf(conversationId);
    if (!previous || isSameFolder(previous.canonicalProjectPath, projectPath)) return;
    const { canonicalProjectPath, projectId, previewConfig } = previous;
    // If the chat's previous folder still exists, the browser workspace stays with that folder, and the chat gets
    // another workspace.
    if (canonicalProjectPath && isFolder(canonicalProjectPath)) {
      this.state.conversations.delete(conversationId);
    }
    const workspace = this.resolve({ conversationId, projectId, projectPath });
    const isSeen = this.canChangeActiveTab(workspace, conversationId);
    if (this.moveTabs(conversationId, previous, workspace, isSeen)) {
      this.state.emitStateChanged(workspace.workspaceId);
    }
    if (canonicalProjectPath) {
      this.previews.takeOver(workspace, previewConfig, canonicalProjectPath);
    }
    this.stopUnusedPreview(previous, workspace);
  };

  /** Returns the folder of the chat's browser workspace, or null if the chat has none. */
  getProjectPathForConversation = async (conversationId: string): Promise<string | null> => {
    await this.state.ready;
    return this.workspaceOf(conversationId)?.canonicalProjectPath ?? null;
  };

  /** Records the chat's new folder. Returns after this change has been saved to disk. */
  prepareConversationHandoff = async (
    conversationId: string,
    projectPath: string,
  ): Promise<BrowserWorkspaceRecord> => {
    await this.bindConversationProjectPath(conversationId, projectPath);
    const workspace = this.resolve({ conversationId, projectPath });
    await this.state.flushPersist();
    return workspace;
  };

  /**
   * Stops the development server of a workspace that no chat needs anymore. Otherwise, no one could stop it, and its
   * port would remain in use.
   */
  private stopUnusedPreview(previous: BrowserWorkspaceRecord, now: BrowserWorkspaceRecord): void {
    const { workspaceId } = previous;
    if (previous !== now && this.state.conversations.isPreviewNeeded(workspaceId)) return;
    this.previews.stopPreview(workspaceId).catch((error) => {
      console.warn('[browser-workspace] The dev server of a chat could not be stopped:', error);
    });
  }

  private closeMovedTabs(
    { workspaceId, tabs }: BrowserWorkspaceRecord,
    shouldClose: (left: BrowserWorkspaceRecord, tabId: string) => boolean,
  ): void {
    const isMoved = ({ tabId }: BrowserTabRecord) => tabs.some((tab) => tab.tabId === tabId);
    for (const other of this.state.workspaces.values()) {
      if (other.workspaceId === workspaceId) continue;
      for (const { tabId } of other.tabs.filter(isMoved)) {
        if (shouldClose(other, tabId)) void this.tabs.closeTab(other.workspaceId, tabId);
      }
    }
  }

  private workspaceOf = (conversationId: string): BrowserWorkspaceRecord | undefined =>
    this.state.getWorkspace(this.state.conversations.get(conversationId) ?? '');

  /**
   * Returns whether this chat may change the active tab of the workspace. A chat may not change the tab while the user
   * has another chat open next to the workspace.
   */
  private canChangeActiveTab(
    { workspaceId }: BrowserWorkspaceRecord,
    conversationId: string,
  ): boolean {
    return !this.state.isCurrent(workspaceId) || this.state.chatOf(workspaceId) === conversationId;
  }

  private answer = ({ workspaceId }: BrowserWorkspaceRecord): ConversationWorkspace => ({
    workspaceId,
    state: this.state.buildStateSnapshot(workspaceId),
  });

  /**
   * Returns the chat's workspace, creating it if necessary. Runs synchronously, so that simultaneous calls get the
   * same workspace.
   */
  private resolve(
    { conversationId, projectId, projectPath }: ConversationWorkspaceRequest,
    isOpened = false,
  ): BrowserWorkspaceRecord {
    const { workspaces, conversations } = this.state;
    const current = this.workspaceOf(conversationId);
    const newProjectId = projectId?.trim() || current?.projectId || UNKNOWN_PROJECT;
    const identity = resolveBrowserWorkspaceKey({
      conversationId,
      projectId: newProjectId,
      projectPath: projectPath?.trim() || current?.canonicalProjectPath,
    });
    const { workspaceKey, canonicalProjectPath } = identity;
    const folderWorkspace = [...workspaces.values()].find(
      (each) => each.workspaceKey === workspaceKey,
    );
    const workspace = current
      ? this.follow(conversationId, current, folderWorkspace, canonicalProjectPath, isOpened)
      : (folderWorkspace ?? this.create(identity, newProjectId));
    const previousFolder = current?.canonicalProjectPath;
    Object.assign(workspace, identity, {
      projectId: projectId?.trim() || workspace.projectId || newProjectId,
      updatedAt: new Date().toISOString(),
    });
    conversations.set(conversationId, workspace.workspaceId);
    if (previousFolder && !isSameFolder(previousFolder, canonicalProjectPath)) {
      this.previews.takeOver(workspace, current.previewConfig, previousFolder);
    }
    this.state.schedulePersist();
    return workspace;
  }

  /** Returns the browser workspace for a chat that already has one. */
  private follow(
    conversationId: string,
    current: BrowserWorkspaceRecord,
    folderWorkspace: BrowserWorkspaceRecord | undefined,
    folder: string | null,
    isOpened: boolean,
  ): BrowserWorkspaceRecord {
    const boundFolder = current.canonicalProjectPath;
    if (folderWorkspace === current) return current;
    if (boundFolder && (isSameFolder(boundFolder, folder) || !isFolder(boundFolder)))
      return folderWorkspace ?? current;
    if (boundFolder) {
      throw new BrowserWorkspaceBindingConflictError(boundFolder, folder ?? 'the current project');
    }
    if (!folderWorkspace) return current;
    const isSeen = isOpened || this.canChangeActiveTab(folderWorkspace, conversationId);
    if (this.moveTabs(conversationId, current, folderWorkspace, isSeen)) {
      this.state.emitStateChanged(folderWorkspace.workspaceId);
    }
    return folderWorkspace;
  }

  private create(
    identity: ReturnType<typeof resolveBrowserWorkspaceKey>,
    projectId: string,
  ): BrowserWorkspaceRecord {
    const workspace = createBrowserWorkspaceRecord(identity, projectId);
    this.state.workspaces.set(workspace.workspaceId, workspace);
    this.state.emitStateChanged(workspace.workspaceId);
    return workspace;
  }

  /**
   * Moves a chat's tabs to another workspace. Tabs that show the previous workspace's preview become blank. Other
   * loaded pages stay loaded, and keep the text that the user has entered. Pages that aren't loaded yet will be loaded
   * without the cookies and data of the previous workspace. The active tab changes only if `activates` is true.
   */
  private moveTabs(
    conversationId: string,
    from: BrowserWorkspaceRecord,
    to: BrowserWorkspaceRecord,
    activates: boolean,
  ): boolean {
    const isOfPreview = createPreviewUrlMatcher(from);
    const movedTabs = from.tabs.filter(
      (tab) =>
        tab.conversationId === conversationId && !to.tabs.some(({ tabId }) => tabId === tab.tabId),
    );
    const [first] = movedTabs;
    if (!first) return false;
    const moveTab = (tab: BrowserTabRecord): BrowserTabRecord => {
      if (isOfPreview(tab.url)) return { ...copyTabWithoutPage(tab), partition: undefined };
      if (this.guests.move(tab.tabId, from.workspaceId, to.workspaceId)) {
        tab.partition ??= from.partition;
        to.visible ||= from.visible;
        return tab;
      }
      const isLoading = tab.url !== '';
      to.hasMovedPages ||= isLoading;
      return { ...tab, viewReady: false, isLoading, partition: undefined };
    };
    to.tabs.push(...movedTabs.map(moveTab));
    const active = movedTabs.find(({ tabId }) => tabId === from.activeTabId);
    if (activates) to.activeTabId = (active ?? first).tabId;
    return true;
  }
}

/**
 * Assigns tabs with a chat's temporary ID to its final ID. The temporary ID is used until the chat's first message is
 * sent.
 */
function assignDraftTabs(
  { tabs }: BrowserWorkspaceRecord,
  draftId: string,
  conversationId: string,
): void {
  for (const tab of tabs) {
    if (tab.conversationId === draftId) tab.conversationId = conversationId;
  }
}
