/*
 * Connects the parts of the built-in browser and is the entry point for the rest of the
 * application. One `WorkspaceState` holds the records that all parts share, and callbacks set up
 * in the constructor carry events from pages to tabs, previews and windows. A page passes through
 * three steps: its partition is accepted, it is attached, and it is registered for a tab. Methods
 * that change workspaces wait until the saved state is loaded, then change the records and
 * schedule a save. Disposing waits for the last save and for data that is still being erased.
 */
import { succeeds } from '../../../../base/common/succeeds';
import { isSameFolder } from '../../../../base/node/canonical-path';
import { isFolder } from '../../../../base/node/is-folder';
import { closeTabShortcut, openSettingsShortcut } from '../../../shared/channels/shortcuts';
import type {
  GuestContents,
  PageContents,
  ShellImageDecoder,
  ShellSessions,
  Unsubscribe,
} from '../../../shell';
import { isBlankBrowserUrl } from '../contract/browser-url';
import {
  BROWSER_WORKSPACE_IPC,
  type BrowserGuestRegistration,
  type BrowserGuestViewport,
  canShowPage,
  type ProjectTeardownRequest,
} from '../contract/browser-workspace';
import { BrowserWorkspacePersistence } from './browser-workspace-persistence';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import { ConversationWorkspaces } from './conversation-workspaces';
import { createGuestPageRegistry } from './guest/workspace-guests';
import type { GuestPageRegistry } from './guest-contract';
import type { GuestLifecycleListener } from './guest-lifecycle';
import { configureBrowserWorkspacePartitionSession } from './partition-session';
import { PreviewService, type PreviewServiceOptions } from './previews/preview-service';
import { BrowserTools } from './tools/browser-tools';
import { BrowserPageRuntime } from './tools/page-runtime';
import { WorkspaceState } from './workspace-state';
import { WorkspaceTabs } from './workspace-tabs';

/**
 * Only two session functions are required, so a test can pass a small fake. `send` and
 * `isMadeForConversation` come from the preview options.
 */
interface BrowserWorkspaceServiceOptions extends PreviewServiceOptions {
  userDataPath: string;
  images: ShellImageDecoder;
  sessions: Pick<ShellSessions, 'fromPartition' | 'erase'>;
  /** Reads the built script that agents' tools run inside pages. */
  readPageTools: () => Promise<string>;
}

/** Manages the built-in browser. Each folder in which chats work has a browser workspace with its own tabs. */
export class BrowserWorkspaceService {
  private readonly state: WorkspaceState;
  private readonly guests: GuestPageRegistry;
  readonly tabs: WorkspaceTabs;
  readonly conversations: ConversationWorkspaces;
  readonly tools: BrowserTools;
  readonly pageRuntime: BrowserPageRuntime;
  readonly previews: PreviewService;
  /**
   * Settles when all erasures started so far have ended. Failures are caught before they are
   * added, so waiting for it in `dispose` doesn't fail because of them.
   */
  private erasing: Promise<unknown> = Promise.resolve();

  constructor(private readonly options: BrowserWorkspaceServiceOptions) {
    const { images, send, userDataPath } = options;
    const persistence = new BrowserWorkspacePersistence(userDataPath);
    // State and previews need each other. The function is called only later, when `previews` has
    // been assigned, and the same holds for `this.tabs` in the callbacks below. Calling one of
    // them during construction would find undefined.
    const state = new WorkspaceState(persistence, send, () => this.previews);
    this.state = state;
    this.previews = new PreviewService(state, options, (...move) =>
      this.tabs.reloadPreviewTabs(...move),
    );
    this.guests = createGuestPageRegistry({
      images,
      getWorkspace: state.getWorkspace,
      sessionOf: this.sessionOf,
      schedulePersist: state.schedulePersist,
      emitStateChanged: state.emitStateChanged,
      openSettings: () => void send(openSettingsShortcut),
      closeFocusedTab: () => void send(closeTabShortcut, 'side-panel'),
      onGuestRegistered: (workspaceId, tabId, guest) => {
        state.lifecycle.notify(workspaceId, tabId, guest, 'registered');
      },
      onGuestRemoved: (workspaceId, tabId, guest) => {
        this.pageRuntime.cancelGuest(guest);
        state.lifecycle.notify(workspaceId, tabId, guest, 'removed');
      },
      onGuestInteraction: (workspaceId, tabId, type) =>
        void send(BROWSER_WORKSPACE_IPC.guestInteraction, { workspaceId, tabId, type }),
      onLoadFailed: (workspaceId, url) => this.previews.handleLoadFailure(workspaceId, url),
      onWishRefused: (workspaceId, tabId, wish) =>
        void send(BROWSER_WORKSPACE_IPC.wishRefused, { workspaceId, tabId, wish }),
      // A link for the background gets a new tab, and passing the opening tab's ID lets the new
      // tab belong to the same chat. Any other new window replaces the page in the tab that asked
      // for it.
      routeWindowOpen: async (workspaceId, tabId, url, inBackground) => {
        if (inBackground) await this.tabs.createTab(workspaceId, url, false, tabId);
        else await this.tabs.navigateTab(workspaceId, tabId, url, null);
      },
    });
    this.tabs = new WorkspaceTabs(state, this.guests);
    this.conversations = new ConversationWorkspaces(state, this.tabs, this.guests, this.previews);
    this.pageRuntime = new BrowserPageRuntime(options.readPageTools);
    this.tools = new BrowserTools({
      owner: state,
      guests: this.guests,
      tabs: this.tabs,
      runtime: this.pageRuntime,
      previews: this.previews,
      workspaceOf: this.conversations.resolveForTool,
    });
    // This is the first handler on the promise, so lost worktrees are gone before any method that
    // waits for the state continues. A load error is ignored only here: each method that awaits
    // `ready` still reports it.
    state.ready.then(this.forgetLostWorktrees, () => {});
  }

  /**
   * Returns null for an unknown ID, but only after loading, so null never means that the state
   * isn't ready yet.
   */
  getState = async (workspaceId: string) => {
    await this.state.ready;
    return this.state.getWorkspace(workspaceId) ? this.state.buildStateSnapshot(workspaceId) : null;
  };

  /**
   * A moved tab stays in its old workspace until its page is registered in the new one. The old
   * tab is therefore closed after the registration, and if that throws, it isn't closed at all.
   */
  registerGuest = async (registration: BrowserGuestRegistration, caller: PageContents) => {
    await this.state.ready;
    this.guests.register(registration, caller);
    this.conversations.closeMovedTab(registration.workspaceId, registration.tabId);
    return this.state.buildStateSnapshot(registration.workspaceId);
  };

  unregisterGuest = async (registration: BrowserGuestRegistration, caller: PageContents) => {
    await this.state.ready;
    this.guests.unregister(registration, caller);
    return this.state.buildStateSnapshot(registration.workspaceId);
  };

  /**
   * Being async turns an error from the registry into a rejected promise, as with the methods
   * around it.
   */
  updateGuestViewport = async (viewport: BrowserGuestViewport, caller: PageContents) =>
    this.guests.updateViewport(viewport, caller);

  listWritten = () => this.guests.listWritten();

  addGuestLifecycleListener = (listener: GuestLifecycleListener): Unsubscribe =>
    this.state.lifecycle.add(listener);

  /** Returns the tab's web contents if its page is visible to the user, otherwise null. */
  resolveActiveGuest = async (
    workspaceId: string,
    tabId: string,
    host: PageContents,
  ): Promise<GuestContents | null> => {
    await this.state.ready;
    const workspace = this.state.getWorkspace(workspaceId);
    const tab = workspace?.tabs.find((each) => each.tabId === tabId);
    // A workspace can be marked as visible while another chat is shown, so it must also be the
    // current one.
    const isVisible = workspace?.visible && this.state.isCurrent(workspaceId);
    if (!tab || !isVisible || workspace.activeTabId !== tabId) return null;
    if (!canShowPage(tab) || !tab.viewReady || isBlankBrowserUrl(tab.url)) return null;
    const guest = this.guests.get(workspaceId, tabId);
    // The page must be in the window that asks and must use the session that its tab expects. A
    // page that moved with its tab still uses the old session, which `sessionOf` finds through the
    // tab's own partition.
    const matches = guest?.host === host && guest.session === this.sessionOf(workspace, tab);
    return matches ? guest : null;
  };

  /**
   * Called when the window is about to create a page of the built-in browser. Returns whether the page's storage
   * partition belongs to a browser workspace. If it doesn't, the page isn't created.
   */
  acceptsPartition = (partition: string): boolean => {
    const workspace = [...this.state.workspaces.values()].find(
      (each) => each.partition === partition,
    );
    if (!workspace) return false;
    // Called for its effect: the session has to be configured before the page that uses it exists.
    this.sessionOf(workspace);
    // Announces the page, so that the registry can assign the next attached guest to this
    // workspace.
    this.guests.onGuestRequested(workspace.workspaceId);
    return true;
  };

  onGuestAttached = (guest: GuestContents): void => this.guests.onGuestAttached(guest);

  onRendererReloading = (): void =>
    this.guests.clearAll('Browser renderer reloaded before guest registration completed.');

  /** Returns the chats for which a preview is running, or that are waiting for environment values. */
  listBusyConversations = async (): Promise<string[]> => {
    const waiting = await this.previews.environment.listWaiting();
    const { conversations, workspaces } = this.state;
    // A preview that is still starting counts too. One preview can keep several chats busy if they
    // share a folder.
    const withPreview = [...workspaces.values()].flatMap(
      ({ workspaceId, previewRuntime: { phase } }) =>
        phase === 'running' || phase === 'starting'
          ? conversations.getChatsNeedingPreview(workspaceId)
          : [],
    );
    // A chat can have a running preview and also wait for values, so duplicates are removed.
    return [...new Set([...withPreview, ...waiting.map(({ conversationId }) => conversationId)])];
  };

  /** Records that the chat was archived, and stops its preview if no other chat needs it. */
  restConversation = async (conversationId: string): Promise<void> => {
    await this.state.ready;
    const { conversations } = this.state;
    // Must precede the check below: an archived chat no longer counts as needing the preview, so
    // the last active chat in a folder stops it.
    conversations.markArchived(conversationId);
    void this.previews.environment.sendRequestToWindow(conversationId);
    this.state.schedulePersist();
    const workspaceId = conversations.get(conversationId);
    if (workspaceId && !conversations.isPreviewNeeded(workspaceId)) {
      await this.previews.stopPreview(workspaceId);
    }
  };

  /**
   * Removes a deleted chat's tabs. If the chat had a folder of its own, also removes the browser workspace of that
   * folder.
   */
  teardownConversation = async (conversationId: string): Promise<void> => {
    await this.state.ready;
    const { conversations } = this.state;
    // Looked up before the chat is deleted, because its link to the workspace is lost then. A chat
    // without a workspace gives an empty ID, which finds nothing.
    const workspace = this.state.getWorkspace(conversations.get(conversationId) ?? '');
    conversations.delete(conversationId);
    this.previews.environment.requests.clear(conversationId);
    const folder = workspace?.canonicalProjectPath;
    // If another chat still needs the preview, neither the preview nor the workspace is touched,
    // and only the tabs are closed below.
    if (workspace && !conversations.isPreviewNeeded(workspace.workspaceId)) {
      // Deleting the last chat of a worktree removes its workspace, and so does deleting a chat
      // that never had a folder. The workspace of an ordinary project folder stays, and only its
      // preview is stopped.
      const isOnlyForChat =
        conversations.chatsOf(workspace.workspaceId).length === 0 &&
        (!folder || this.options.isMadeForConversation(folder));
      const ended = isOnlyForChat
        ? this.remove(workspace)
        : this.previews.stopPreview(workspace.workspaceId);
      // The chat is already deleted at this point, so a server that can't be stopped is only
      // logged and the remaining tabs are still closed.
      await ended.catch((error) => {
        console.warn(
          '[browser-workspace] The browser of a deleted chat could not be removed:',
          error,
        );
      });
    }
    this.state.schedulePersist();
    // Searches every workspace, since a chat's tabs can remain in a folder that it has left. The
    // lists are copied because closing a tab changes them.
    for (const { workspaceId, tabs } of Array.from(this.state.workspaces.values())) {
      for (const tab of Array.from(tabs)) {
        if (tab.conversationId === conversationId) await this.tabs.closeTab(workspaceId, tab.tabId);
      }
    }
  };

  teardownProject = async (project: ProjectTeardownRequest): Promise<string[]> => {
    await this.state.ready;
    const projectId = project.projectId.trim();
    if (!projectId) throw new Error('projectId is required');
    const folder = project.projectPath?.trim();
    // Matches by project ID or by folder, so a worktree of the project is found through its ID
    // even though its path differs. The result is a list of its own, which stays valid while
    // workspaces are removed.
    const removed = [...this.state.workspaces.values()].filter(
      (workspace) =>
        workspace.projectId === projectId ||
        (folder && isSameFolder(workspace.canonicalProjectPath, folder)),
    );
    for (const workspace of removed) await this.remove(workspace);
    this.state.schedulePersist();
    // Waits for the write, so that the deleted workspaces are gone from the disk when the caller
    // continues.
    await this.state.flushPersist();
    return removed.map(({ workspaceId }) => workspaceId);
  };

  stopAllPreviews = async (): Promise<void> => {
    await this.state.ready;
    await this.previews.stopAll();
  };

  dispose = async (): Promise<void> => {
    this.guests.clearAll('Browser workspace service is shutting down.');
    const isLoaded = await succeeds(this.state.ready);
    // If loading failed, nothing is saved. Otherwise, an empty state would overwrite a file that
    // merely couldn't be read.
    if (!isLoaded) return;
    // Previews end before the save, so that their final state is what gets written.
    await this.previews.dispose();
    this.state.schedulePersist();
    // Rejects if the write fails. The state remains in memory, and a later call tries again.
    await Promise.all([this.state.flushPersist(), this.erasing]);
  };

  /** Removes each browser workspace whose worktree was deleted, unless a chat still uses the workspace. */
  private forgetLostWorktrees = (): void => {
    const { conversations, workspaces, schedulePersist } = this.state;
    // All four conditions must hold. A missing ordinary project folder doesn't count as lost, nor
    // does a workspace without a folder.
    const lost = [...workspaces.values()].filter(
      ({ workspaceId, canonicalProjectPath: folder }) =>
        folder &&
        this.options.isMadeForConversation(folder) &&
        conversations.chatsOf(workspaceId).length === 0 &&
        !isFolder(folder),
    );
    for (const workspace of lost) {
      // Doesn't wait for the preview, unlike `remove`. This keeps the method synchronous, so no
      // other method sees a lost workspace in between.
      this.removeWithoutPreview(workspace);
      void this.previews.remove(workspace);
    }
    if (lost.length > 0) schedulePersist();
  };

  /**
   * An arrow function because the page registry calls it without the service. A tab's own
   * partition takes precedence over that of its workspace: a page that moved here without
   * reloading keeps the session it was created with.
   */
  private sessionOf = ({ partition }: BrowserWorkspaceRecord, tab?: BrowserTabRecord) =>
    configureBrowserWorkspacePartitionSession(
      this.options.sessions.fromPartition(tab?.partition ?? partition),
    );

  /**
   * Removes a browser workspace and its data. Throws an error and changes nothing if its development server can't be
   * stopped.
   */
  private async remove(workspace: BrowserWorkspaceRecord): Promise<void> {
    // The only step that may throw comes first. Once it has succeeded, the rest of the removal is
    // carried out without a pause.
    await this.previews.remove(workspace);
    this.removeWithoutPreview(workspace);
  }

  private removeWithoutPreview({ workspaceId, partition }: BrowserWorkspaceRecord): void {
    const { conversations, workspaces, emitStateChanged } = this.state;
    for (const conversationId of conversations.chatsOf(workspaceId)) {
      conversations.delete(conversationId);
    }
    // Sent while the record still exists, so that windows show an empty browser instead of tabs
    // whose pages are about to end.
    emitStateChanged(workspaceId, { visible: false, tabs: [], activeTabId: null });
    this.guests.clearWorkspace(workspaceId);
    workspaces.delete(workspaceId);
    // Runs in the background, since the workspace is already gone for the user. A failure is
    // logged and doesn't undo the removal.
    const erasure = this.options.sessions.erase(partition).catch((error) => {
      console.warn(
        `[browser-workspace] The data that pages of ${workspaceId} stored could not be deleted:`,
        error,
      );
    });
    this.erasing = Promise.all([this.erasing, erasure]);
  }
}
