import { getErrorMessage } from '../../../../base/common/message-of';
import {
  type BrowserStateAnswer,
  type BrowserTab,
  type BrowserTabRequest,
  type BrowserWorkspaceStateSnapshot,
  type ConversationWorkspaceAnswer,
  WORKSPACE_BINDING_CONFLICT,
} from '../../../features/browser-workspace/contract/browser-workspace';
import type { PreviewStateChange } from '../../../features/browser-workspace/contract/previews';
import type { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import { waitUntilPageRendered } from '../../services/session/page-rendering';
import { createSnapshotStore } from '../../services/snapshot-store';
import { isDraft } from './browser-place';
import { isSameSite } from './same-site';

type Workspaces = NonNullable<ReturnType<typeof getBrowserWorkspacesApi>>;
type Failure = { success: false; error?: string };

/** Identifies the chat that needs a browser, and the folder in which it works. */
export interface ChatIdentifiers {
  /** Identifies the chat, even before its first message. */
  conversationKey: string;
  projectId: string | null;
  projectPath: string | null;
}

interface BindingConflict {
  message: string;
  boundProjectPath: string;
  requestedProjectPath: string;
  canRebind: boolean;
}

interface BrowserView {
  /** Whether the chat can have a browser, which requires a project. */
  canUseBrowser: boolean;
  /** The browser of the chat on screen, or null until it has been loaded. */
  workspace: BrowserWorkspaceStateSnapshot | null;
  resolveError: string | null;
  bindingConflict: BindingConflict | null;
}

const noBrowser: BrowserView = {
  canUseBrowser: false,
  workspace: null,
  resolveError: null,
  bindingConflict: null,
};

/** Returns the newer state. The response to a request can be older than an event that has already arrived. */
function keepNewerSnapshot(
  knownState: BrowserWorkspaceStateSnapshot | null,
  incoming: BrowserWorkspaceStateSnapshot,
): BrowserWorkspaceStateSnapshot {
  const isOlder =
    knownState?.workspaceId === incoming.workspaceId && incoming.revision < knownState.revision;
  return isOlder ? knownState : incoming;
}

/** Returns the address of the project's app on this computer, or null if the app isn't running. */
export const getPreviewUrl = ({ workspace }: BrowserView): string | null =>
  workspace?.previewRuntime.phase === 'running' ? workspace.previewRuntime.expectedUrl : null;

/** Returns whether the URL belongs to the project's app and the app isn't running. */
export function isStoppedPreview({ workspace }: BrowserView, url: string): boolean {
  const { previewConfig, previewRuntime, previewAddress } = workspace ?? {};
  if (!previewConfig || previewRuntime?.phase === 'running') return false;
  const previewUrl = previewRuntime?.expectedUrl ?? previewConfig.expectedUrl;
  return [previewUrl, previewAddress ?? previewUrl].some((address) => isSameSite(url, address));
}

export const getActiveTab = (view: BrowserView): BrowserTab | null =>
  view.workspace?.tabs.find(({ tabId }) => tabId === view.workspace?.activeTabId) ?? null;

/**
 * Returns the response to a request. If the request throws an error, such as while the main process is shutting down,
 * returns a failed response instead.
 */
const catchFailure = <Answer>(request: Promise<Answer>): Promise<Answer | Failure> =>
  request.catch((error) => ({ success: false, error: getErrorMessage(error) }));

/** Holds the state of the browser of the chat on screen, and sends the user's actions to the main process. */
export class BrowserWorkspaceController {
  private readonly view = createSnapshotStore<BrowserView>(noBrowser, () => {
    const unsubscribe = [
      this.workspaces?.onStateChanged(this.applyState),
      this.workspaces?.onPreviewStateChanged(this.applyPreviewState),
    ];
    return () => {
      for (const stop of unsubscribe) stop?.();
    };
  });
  private place: ChatIdentifiers | null = null;
  private sessionKey = '';
  private isArchived = false;
  private draftId: string | null = null;
  /** The number of the latest request, so that responses to earlier ones can be ignored. */
  private generation = 0;
  private resolving = Promise.resolve();

  constructor(private readonly workspaces: Workspaces | undefined) {}

  getView = () => this.view.getSnapshot();
  subscribe = (listener: () => void) => this.view.subscribe(listener);

  /**
   * Sets the chat on screen and its folder. `sessionKey` identifies the chat's page, and stays the same when a new chat
   * gets its first message.
   */
  enter(place: ChatIdentifiers, sessionKey: string, isArchived = false): void {
    const isSameChat =
      place.conversationKey === this.place?.conversationKey ||
      (sessionKey === this.sessionKey && !isDraft(place));
    if (isDraft(place)) this.draftId = place.conversationKey;
    else if (sessionKey !== this.sessionKey) this.draftId = null;
    this.sessionKey = sessionKey;
    const isBack = this.isArchived && !isArchived;
    this.isArchived = isArchived;
    if (JSON.stringify(place) === JSON.stringify(this.place)) {
      // A restored chat needs its development server again, which was stopped when the chat was archived.
      if (isBack) void this.resolveForCurrentConversation();
      return;
    }
    this.place = place;
    const canUseBrowser = Boolean(this.workspaces && (place.projectId || place.projectPath));
    // If the chat has moved to another folder, keeps showing the old folder's browser page until the new browser is
    // ready.
    const previousWorkspace = isSameChat && canUseBrowser ? this.getView().workspace : null;
    this.view.publish({ ...noBrowser, canUseBrowser, workspace: previousWorkspace });
    void this.resolveForCurrentConversation();
  }

  /** Resolves when the chat's browser has been loaded, or when it is known why the chat has none. */
  resolveForCurrentConversation = (): Promise<void> => {
    this.resolving = this.resolve();
    return this.resolving;
  };

  whenResolved = () => this.resolving;

  belongsToChat = ({ conversationId }: BrowserTab): boolean =>
    conversationId === this.place?.conversationKey;

  private async resolve(): Promise<void> {
    const generation = ++this.generation;
    const { workspaces, place } = this;
    if (!workspaces || !place || !this.getView().canUseBrowser) return;
    const { conversationKey, projectId, projectPath } = place;
    const draftId = isDraft(place) ? null : this.draftId;
    const request = { conversationId: conversationKey, projectId, projectPath, draftId };
    const answer = await catchFailure(workspaces.resolveForConversation(request));
    await waitUntilPageRendered();
    if (generation !== this.generation) return;
    this.applyResolution(answer);
    if (!answer.success) return;
    // Events that arrived before the browser's ID was known were ignored, so its current state is loaded now.
    const newest = await catchFailure(workspaces.getState(answer.workspaceId));
    if (newest.success) this.applyState(newest.state);
  }

  rebindToCurrentProject = async (): Promise<void> => {
    const { bindingConflict } = this.getView();
    const { workspaces, place } = this;
    if (!workspaces || !bindingConflict || !place?.projectPath) return;
    const generation = ++this.generation;
    const answer = await catchFailure(
      workspaces.rebindConversationToProject({
        conversationId: place.conversationKey,
        projectId: place.projectId,
        projectPath: place.projectPath,
        expectedBoundProjectPath: bindingConflict.boundProjectPath,
      }),
    );
    if (generation !== this.generation) return;
    if (answer.success || isConflict(answer)) this.applyResolution(answer);
    else await this.resolveForCurrentConversation();
  };

  show = () =>
    this.requestChange((workspaces, { workspaceId }) =>
      workspaces.setVisible({ workspaceId, visible: true }),
    );

  /** Returns the ID of the new tab, or null if it couldn't be created. */
  createTab = async (url?: string): Promise<string | null> => {
    const answer = await this.requestChange((workspaces, { workspaceId }) =>
      workspaces.createTab({ workspaceId, url }),
    );
    return answer?.success ? answer.state.activeTabId : null;
  };

  /**
   * Asks the page whether its tab can be closed. The page may ask the user to confirm that. Returns false if the tab
   * should stay open.
   */
  leaveTab = async (tabId: string): Promise<boolean> => {
    const answer = await this.requestForTab(tabId, (workspaces, tab) => workspaces.leaveTab(tab));
    return !(answer && 'stays' in answer && answer.stays);
  };

  closeTab = (tabId: string) =>
    this.requestChange((workspaces, { workspaceId }) =>
      workspaces.closeTab({ workspaceId, tabId }),
    );

  activateTab = (tabId: string) =>
    this.requestChange((workspaces, { workspaceId }) =>
      workspaces.activateTab({ workspaceId, tabId }),
    );

  reorderTabs = (tabIds: string[]) =>
    this.requestChange((workspaces, { workspaceId }) =>
      workspaces.reorderTabs({ workspaceId, tabIds }),
    );

  navigateTab = async (tabId: string, url: string): Promise<void> => {
    const answer = await this.requestChange((workspaces, { workspaceId }) =>
      workspaces.navigateTab({ workspaceId, tabId, url }),
    );
    throwIfFailed(answer, 'Failed to navigate tab.');
  };

  goBack = (tabId: string) =>
    this.requestForTab(tabId, (workspaces, tab) => workspaces.goBack(tab));
  goForward = (tabId: string) =>
    this.requestForTab(tabId, (workspaces, tab) => workspaces.goForward(tab));

  refreshTab = async (tabId: string, isUnasked = false): Promise<void> => {
    const answer = await this.requestForTab(tabId, (workspaces, tab) =>
      workspaces.refreshTab({ ...tab, isUnasked }),
    );
    throwIfFailed(answer, 'Failed to refresh browser tab.');
  };

  runPreview = async (): Promise<void> => {
    const answer = await this.requestChange((workspaces, { workspaceId }) =>
      workspaces.runPreview(workspaceId),
    );
    throwIfFailed(answer, 'Failed to start the preview.');
  };

  private applyResolution(answer: ConversationWorkspaceAnswer | Failure): void {
    const { canUseBrowser } = this.getView();
    if (answer.success) {
      this.view.publish({ ...noBrowser, canUseBrowser, workspace: answer.state });
      return;
    }
    const resolveError = answer.error || 'Failed to resolve browser workspace.';
    const bindingConflict = isConflict(answer)
      ? {
          message: answer.error || 'Browser workspace belongs to another project.',
          boundProjectPath: answer.boundProjectPath,
          requestedProjectPath: answer.requestedProjectPath,
          canRebind: Boolean(this.place?.projectPath),
        }
      : null;
    this.view.publish({ ...noBrowser, canUseBrowser, resolveError, bindingConflict });
  }

  private applyState = (incoming: BrowserWorkspaceStateSnapshot): void =>
    this.view.publish((view) => {
      if (view.workspace?.workspaceId !== incoming.workspaceId) return view;
      const workspace = keepNewerSnapshot(view.workspace, incoming);
      return workspace === view.workspace ? view : { ...view, workspace };
    });

  private applyPreviewState = ({ workspaceId, previewRuntime }: PreviewStateChange): void =>
    this.view.publish((view) => {
      const { workspace } = view;
      if (workspace?.workspaceId !== workspaceId) return view;
      return { ...view, workspace: { ...workspace, previewRuntime } };
    });

  /**
   * Sends a request that changes the browser, and applies the state in its response. Returns null if the chat has no
   * browser.
   */
  private async requestChange(
    request: (
      workspaces: Workspaces,
      workspace: BrowserWorkspaceStateSnapshot,
    ) => Promise<BrowserStateAnswer>,
  ): Promise<BrowserStateAnswer | null> {
    const { workspace } = this.getView();
    if (!this.workspaces || !workspace) return null;
    const answer = await catchFailure(request(this.workspaces, workspace));
    if (answer.success) this.applyState(answer.state);
    return answer;
  }

  private async requestForTab<Answer>(
    tabId: string,
    request: (workspaces: Workspaces, tab: BrowserTabRequest) => Promise<Answer>,
  ): Promise<Answer | Failure | null> {
    const { workspace } = this.getView();
    if (!this.workspaces || !workspace) return null;
    return catchFailure(request(this.workspaces, { workspaceId: workspace.workspaceId, tabId }));
  }
}

const isConflict = (answer: ConversationWorkspaceAnswer | Failure) =>
  'code' in answer && answer.code === WORKSPACE_BINDING_CONFLICT;

function throwIfFailed(
  answer: { success: boolean; error?: string } | null,
  fallbackMessage: string,
): void {
  if (answer && !answer.success) throw new Error(answer.error || fallbackMessage);
}
