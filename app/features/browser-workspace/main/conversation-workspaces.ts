import { isSameFolder } from '../../../../base/node/canonical-path';
import { isFolder } from '../../../../base/node/is-folder';
import {
  type BrowserWorkspaceStateSnapshot,
  type ConversationWorkspaceRequest,
  type RebindRequest,
  WORKSPACE_BINDING_CONFLICT,
} from '../contract/browser-workspace';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import type { WorkspaceGuests } from './guest-contract';
import { previewAddressesOf } from './preview-addresses';
import type { PreviewService } from './previews/preview-service';
import { resolveBrowserWorkspaceKey } from './workspace-identity';
import { blankTab, createBrowserWorkspaceRecord } from './workspace-records';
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

/** Which workspace is a chat's: that of the folder in which it works. */
export class ConversationWorkspaces {
  /** Where chats have gone: an agent that was at work may still name the folder that its chat left. */
  private readonly folders = new Map<string, string>();

  constructor(
    private readonly state: WorkspaceState,
    private readonly tabs: Pick<WorkspaceTabs, 'closeTab' | 'setVisible'>,
    private readonly guests: Pick<WorkspaceGuests, 'get' | 'move'>,
    private readonly previews: Pick<PreviewService, 'stopPreview' | 'takeOver' | 'environment'>,
  ) {}

  resolveForConversation = async (
    request: ConversationWorkspaceRequest,
  ): Promise<ConversationWorkspace> => {
    await this.state.ready;
    const { conversationId, draftId } = request;
    const wasResting = this.state.conversations.isResting(conversationId);
    const workspace = this.resolve(request, true);
    // The user is reminded again of the values for which the chat waits.
    if (wasResting) void this.previews.environment.tellRequest(conversationId);
    for (const left of this.state.workspaces.values()) {
      if (draftId) takeDraftsPages(left, draftId, conversationId);
      // The user may have opened pages there until the window heard of the chat's move.
      const wasShown = this.state.chatOf(left.workspaceId) === conversationId;
      if (left !== workspace && (draftId || wasShown))
        this.takePages(conversationId, left, workspace, true);
    }
    this.state.enterChat(workspace.workspaceId, conversationId);
    // The window still has the others where they were: they would go with their place.
    this.closeLeftPages(workspace, (left, tabId) =>
      [left, workspace].every((each) => !this.guests.get(each.workspaceId, tabId)),
    );
    return this.answer(workspace);
  };

  /** The window has found the tab's page there. */
  noteArrival = (workspaceId: string, tabId: string): void => {
    const workspace = this.state.getWorkspace(workspaceId);
    const chat = workspace?.tabs.find((tab) => tab.tabId === tabId)?.conversationId;
    if (!workspace || !chat || this.workspaceOf(chat) !== workspace) return;
    this.closeLeftPages(workspace, (_left, id) => id === tabId);
  };

  /**
   * For the chat's agent, who may work unseen: what is on screen stays. Null where the chat has no
   * browser and none is needed.
   */
  resolveForTool = async (
    conversationId: string,
    projectPath: string | undefined,
    isNeeded: boolean,
  ): Promise<BrowserWorkspaceRecord | null> => {
    await this.state.ready;
    const mapped = this.workspaceOf(conversationId);
    if (!isNeeded && !projectPath?.trim()) {
      if (mapped) this.state.conversations.set(conversationId, mapped.workspaceId);
      return mapped ?? null;
    }
    const folder = this.folders.get(conversationId);
    const isThere = folder !== undefined && isFolder(folder);
    return this.resolve({ conversationId, projectPath: isThere ? folder : projectPath });
  };

  /** Shows the chat the browser of another folder. The pages of the one that it leaves stay there. */
  rebindConversationToProject = async (request: RebindRequest): Promise<ConversationWorkspace> => {
    await this.state.ready;
    const { conversationId, projectPath, expectedBoundProjectPath, reveal = true } = request;
    const left = this.workspaceOf(conversationId);
    const boundPath = left?.canonicalProjectPath;
    if (!left || !boundPath) {
      throw new Error('The browser workspace binding changed. Try opening the browser again.');
    }
    if (!isSameFolder(boundPath, expectedBoundProjectPath)) {
      throw new BrowserWorkspaceBindingConflictError(boundPath, projectPath);
    }
    const { conversations } = this.state;
    conversations.delete(conversationId);
    try {
      const projectId = request.projectId || left.projectId;
      const workspace = this.resolve({ conversationId, projectId, projectPath });
      this.endLeftPreview(left, workspace);
      if (!reveal) return this.answer(workspace);
      const { workspaceId } = workspace;
      this.state.enterChat(workspaceId, conversationId);
      const state = await this.tabs.setVisible(workspaceId, true);
      if (!state) throw new Error('Failed to show the new browser workspace.');
      // What one project needs to know must not get into another one's files.
      this.previews.environment.requests.clear(conversationId);
      return { workspaceId, state };
    } catch (error) {
      conversations.set(conversationId, left.workspaceId);
      this.state.schedulePersist();
      throw error;
    }
  };

  /** The chat works in this folder from now on. One that has used no browser gets none by this. */
  bindConversationProjectPath = async (
    conversationId: string,
    projectPath: string,
  ): Promise<void> => {
    this.folders.set(conversationId, projectPath);
    await this.state.ready;
    const left = this.workspaceOf(conversationId);
    if (!left || isSameFolder(left.canonicalProjectPath, projectPath)) return;
    const { canonicalProjectPath, projectId, previewConfig } = left;
    // The workspace of a folder that is gone moves along, with all that its pages have stored.
    if (canonicalProjectPath && isFolder(canonicalProjectPath)) {
      this.state.conversations.delete(conversationId);
    }
    const workspace = this.resolve({ conversationId, projectId, projectPath });
    const isSeen = this.mayShow(workspace, conversationId);
    if (this.takePages(conversationId, left, workspace, isSeen)) {
      this.state.emitStateChanged(workspace.workspaceId);
    }
    if (canonicalProjectPath) {
      this.previews.takeOver(workspace, previewConfig, canonicalProjectPath);
    }
    this.endLeftPreview(left, workspace);
  };

  /** The folder that the chat's browser belongs to; null where it has none. */
  getProjectPathForConversation = async (conversationId: string): Promise<string | null> => {
    await this.state.ready;
    return this.workspaceOf(conversationId)?.canonicalProjectPath ?? null;
  };

  /** Once this is done, the chat is known to work in this folder after any end of the application. */
  prepareConversationHandoff = async (
    conversationId: string,
    projectPath: string,
  ): Promise<BrowserWorkspaceRecord> => {
    await this.bindConversationProjectPath(conversationId, projectPath);
    const workspace = this.resolve({ conversationId, projectPath });
    await this.state.flushPersist();
    return workspace;
  };

  /** Where no chat is left, nobody could stop the dev server, which would keep its port. */
  private endLeftPreview(left: BrowserWorkspaceRecord, now: BrowserWorkspaceRecord): void {
    const { workspaceId } = left;
    // One that moved along has a server in a folder that is gone.
    if (left !== now && this.state.conversations.isNeeded(workspaceId)) return;
    this.previews.stopPreview(workspaceId).catch((error) => {
      console.warn('[browser-workspace] A chat left its dev server behind:', error);
    });
  }

  /** Tabs that came along stay in their old place, too, until the window has them in the new one. */
  private closeLeftPages(
    { workspaceId, tabs }: BrowserWorkspaceRecord,
    isDue: (left: BrowserWorkspaceRecord, tabId: string) => boolean,
  ): void {
    const isHere = ({ tabId }: BrowserTabRecord) => tabs.some((tab) => tab.tabId === tabId);
    for (const other of this.state.workspaces.values()) {
      if (other.workspaceId === workspaceId) continue;
      for (const { tabId } of other.tabs.filter(isHere)) {
        if (isDue(other, tabId)) void this.tabs.closeTab(other.workspaceId, tabId);
      }
    }
  }

  private workspaceOf = (conversationId: string): BrowserWorkspaceRecord | undefined =>
    this.state.getWorkspace(this.state.conversations.get(conversationId) ?? '');

  /** False while the user has another chat before him beside this browser. */
  private mayShow({ workspaceId }: BrowserWorkspaceRecord, conversationId: string): boolean {
    return !this.state.isCurrent(workspaceId) || this.state.chatOf(workspaceId) === conversationId;
  }

  private answer = ({ workspaceId }: BrowserWorkspaceRecord): ConversationWorkspace => ({
    workspaceId,
    state: this.state.buildStateSnapshot(workspaceId),
  });

  /** Waits for nothing, so that two who ask at once get one workspace. */
  private resolve(
    { conversationId, projectId, projectPath }: ConversationWorkspaceRequest,
    isEntered = false,
  ): BrowserWorkspaceRecord {
    const { workspaces, conversations } = this.state;
    const mapped = this.workspaceOf(conversationId);
    const project = projectId?.trim() || mapped?.projectId || UNKNOWN_PROJECT;
    const identity = resolveBrowserWorkspaceKey({
      conversationId,
      projectId: project,
      projectPath: projectPath?.trim() || mapped?.canonicalProjectPath,
    });
    const { workspaceKey, canonicalProjectPath } = identity;
    const holder = [...workspaces.values()].find((each) => each.workspaceKey === workspaceKey);
    const workspace = mapped
      ? this.follow(conversationId, mapped, holder, canonicalProjectPath, isEntered)
      : (holder ?? this.create(identity, project));
    const left = mapped?.canonicalProjectPath;
    Object.assign(workspace, identity, {
      projectId: projectId?.trim() || workspace.projectId || project,
      updatedAt: new Date().toISOString(),
    });
    conversations.set(conversationId, workspace.workspaceId);
    if (left && !isSameFolder(left, canonicalProjectPath)) {
      this.previews.takeOver(workspace, mapped.previewConfig, left);
    }
    this.state.schedulePersist();
    return workspace;
  }

  /** The chat's own workspace, or that of its new folder when the old one is gone. */
  private follow(
    conversationId: string,
    mapped: BrowserWorkspaceRecord,
    holder: BrowserWorkspaceRecord | undefined,
    folder: string | null,
    isEntered: boolean,
  ): BrowserWorkspaceRecord {
    const bound = mapped.canonicalProjectPath;
    if (holder === mapped) return mapped;
    // Folders are renamed and worktrees removed: nobody else's browser can be meant then.
    if (bound && (isSameFolder(bound, folder) || !isFolder(bound))) return holder ?? mapped;
    if (bound) {
      throw new BrowserWorkspaceBindingConflictError(bound, folder ?? 'the current project');
    }
    // It began before its folder was known, which others have open already.
    if (!holder) return mapped;
    const isSeen = isEntered || this.mayShow(holder, conversationId);
    if (this.takePages(conversationId, mapped, holder, isSeen)) {
      this.state.emitStateChanged(holder.workspaceId);
    }
    return holder;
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
   * A chat that moves into another folder keeps its pages. Those that are there go on as they are, with
   * all that was written in them; what others have stored stays behind. Unless the chat is seen there,
   * the user keeps the page that he has before him.
   */
  private takePages(
    conversationId: string,
    from: BrowserWorkspaceRecord,
    to: BrowserWorkspaceRecord,
    isSeen: boolean,
  ): boolean {
    const isOfPreview = previewAddressesOf(from);
    const taken = from.tabs.filter(
      (tab) =>
        tab.conversationId === conversationId && !to.tabs.some(({ tabId }) => tabId === tab.tabId),
    );
    const [first] = taken;
    if (!first) return false;
    const take = (tab: BrowserTabRecord): BrowserTabRecord => {
      if (isOfPreview(tab.url)) return { ...blankTab(tab), partition: undefined };
      if (this.guests.move(tab.tabId, from.workspaceId, to.workspaceId)) {
        tab.partition ??= from.partition;
        to.visible ||= from.visible;
        return tab;
      }
      // Its page comes with its first guest there.
      const isLoading = tab.url !== '';
      to.hasMovedPages ||= isLoading;
      return { ...tab, viewReady: false, isLoading, partition: undefined };
    };
    to.tabs.push(...taken.map(take));
    const active = taken.find(({ tabId }) => tabId === from.activeTabId);
    if (isSeen) to.activeTabId = (active ?? first).tabId;
    return true;
  }
}

/** What was opened beside a new chat before its first message is the chat's. */
function takeDraftsPages(
  { tabs }: BrowserWorkspaceRecord,
  draftId: string,
  conversationId: string,
): void {
  for (const tab of tabs) {
    if (tab.conversationId === draftId) tab.conversationId = conversationId;
  }
}
