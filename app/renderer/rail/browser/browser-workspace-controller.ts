import { messageOf } from '../../../../base/common/message-of';
import {
  type BrowserStateAnswer,
  type BrowserTab,
  type BrowserTabRequest,
  type BrowserWorkspaceStateSnapshot,
  type ConversationWorkspaceAnswer,
  WORKSPACE_BINDING_CONFLICT,
} from '../../../features/browser-workspace/contract/browser-workspace';
import type { PreviewStateChange } from '../../../features/browser-workspace/contract/previews';
import type { browserWorkspaces } from '../../services/platform/main-process';
import { whenDrawn } from '../../services/session/page-drawing';
import { createSnapshotStore } from '../../services/snapshot-store';
import { isDraft } from './browser-place';
import { isSameSite } from './same-site';

type Workspaces = NonNullable<ReturnType<typeof browserWorkspaces>>;
type Failure = { success: false; error?: string };

/** The chat whose browser is wanted, and the folder in which it works. */
export interface BrowserPlace {
  /** Names a new chat, too. */
  conversationKey: string;
  projectId: string | null;
  projectPath: string | null;
}

interface BindingConflict {
  message: string;
  boundProjectPath: string;
  requestedProjectPath: string;
  /** The chat's folder is on this computer: it can have a browser of its own. */
  canRebind: boolean;
}

interface BrowserView {
  /** Where a chat has no project there is no browser. */
  canUseBrowser: boolean;
  /** The browser of the chat on screen; null until it is known. */
  workspace: BrowserWorkspaceStateSnapshot | null;
  resolveError: string | null;
  /** The chat's browser belongs to another folder. */
  bindingConflict: BindingConflict | null;
}

const nowhere: BrowserView = {
  canUseBrowser: false,
  workspace: null,
  resolveError: null,
  bindingConflict: null,
};

/** An answer may come after an event that is newer than it. */
function keepNewerSnapshot(
  held: BrowserWorkspaceStateSnapshot | null,
  incoming: BrowserWorkspaceStateSnapshot,
): BrowserWorkspaceStateSnapshot {
  const isOlder = held?.workspaceId === incoming.workspaceId && incoming.revision < held.revision;
  return isOlder ? held : incoming;
}

/** Where the project's app runs on this computer, while it does. */
export const previewUrlOf = ({ workspace }: BrowserView): string | null =>
  workspace?.previewRuntime.phase === 'running' ? workspace.previewRuntime.expectedUrl : null;

/** Whether this is a page of the project's app, which does not run. */
export function isStoppedPreview({ workspace }: BrowserView, url: string): boolean {
  const { previewConfig, previewRuntime, previewAddress } = workspace ?? {};
  if (!previewConfig || previewRuntime?.phase === 'running') return false;
  const next = previewRuntime?.expectedUrl ?? previewConfig.expectedUrl;
  return [next, previewAddress ?? next].some((address) => isSameSite(url, address));
}

export const activeTabOf = (view: BrowserView): BrowserTab | null =>
  view.workspace?.tabs.find(({ tabId }) => tabId === view.workspace?.activeTabId) ?? null;

/** The main process may be on its way out. */
const answerTo = <Answer>(request: Promise<Answer>): Promise<Answer | Failure> =>
  request.catch((error) => ({ success: false, error: messageOf(error) }));

/** Holds the browser of the chat on screen, and does what the user wants of it. */
export class BrowserWorkspaceController {
  private readonly view = createSnapshotStore<BrowserView>(nowhere, () => {
    const unsubscribe = [
      this.workspaces?.onStateChanged(this.accept),
      this.workspaces?.onPreviewStateChanged(this.acceptPreview),
    ];
    return () => {
      for (const stop of unsubscribe) stop?.();
    };
  });
  private place: BrowserPlace | null = null;
  private sessionKey = '';
  private isArchived = false;
  /** What the chat on screen is, or was until its first message. */
  private draftId: string | null = null;
  /** Another one makes every answer to an earlier question late. */
  private generation = 0;
  private resolving = Promise.resolve();

  constructor(private readonly workspaces: Workspaces | undefined) {}

  getView = () => this.view.getSnapshot();
  subscribe = (listener: () => void) => this.view.subscribe(listener);

  /**
   * The chat on screen is another one, or works elsewhere now. `sessionKey` names the chat's page, which
   * a new chat keeps when it becomes a conversation.
   */
  enter(place: BrowserPlace, sessionKey: string, isArchived = false): void {
    // A new chat that becomes a conversation keeps its page.
    const isSameChat =
      place.conversationKey === this.place?.conversationKey ||
      (sessionKey === this.sessionKey && !isDraft(place));
    if (isDraft(place)) this.draftId = place.conversationKey;
    else if (sessionKey !== this.sessionKey) this.draftId = null;
    this.sessionKey = sessionKey;
    const isBack = this.isArchived && !isArchived;
    this.isArchived = isArchived;
    if (JSON.stringify(place) === JSON.stringify(this.place)) {
      // From now on it needs its dev server again, which it may share.
      if (isBack) void this.resolveForCurrentConversation();
      return;
    }
    this.place = place;
    const canUseBrowser = Boolean(this.workspaces && (place.projectId || place.projectPath));
    // Whoever is at a page goes on there until it is in the browser of the chat's new folder.
    const held = isSameChat && canUseBrowser ? this.getView().workspace : null;
    this.view.publish({ ...nowhere, canUseBrowser, workspace: held });
    void this.resolveForCurrentConversation();
  }

  /** Resolves once the chat's browser is known, or why it is not. */
  resolveForCurrentConversation = (): Promise<void> => {
    this.resolving = this.resolve();
    return this.resolving;
  };

  whenResolved = () => this.resolving;

  isOfChat = ({ conversationId }: BrowserTab): boolean =>
    conversationId === this.place?.conversationKey;

  private async resolve(): Promise<void> {
    const generation = ++this.generation;
    const { workspaces, place } = this;
    if (!workspaces || !place || !this.getView().canUseBrowser) return;
    const { conversationKey, projectId, projectPath } = place;
    const draftId = isDraft(place) ? null : this.draftId;
    const request = { conversationId: conversationKey, projectId, projectPath, draftId };
    const answer = await answerTo(workspaces.resolveForConversation(request));
    await whenDrawn();
    if (generation !== this.generation) return;
    this.bind(answer);
    if (!answer.success) return;
    // What changed while the answer was on its way was told to nobody.
    const newest = await answerTo(workspaces.getState(answer.workspaceId));
    if (newest.success) this.accept(newest.state);
  }

  /** Gives the chat the browser of the folder in which it works. */
  rebindToCurrentProject = async (): Promise<void> => {
    const { bindingConflict } = this.getView();
    const { workspaces, place } = this;
    if (!workspaces || !bindingConflict || !place?.projectPath) return;
    const generation = ++this.generation;
    const answer = await answerTo(
      workspaces.rebindConversationToProject({
        conversationId: place.conversationKey,
        projectId: place.projectId,
        projectPath: place.projectPath,
        expectedBoundProjectPath: bindingConflict.boundProjectPath,
      }),
    );
    if (generation !== this.generation) return;
    if (answer.success || isConflict(answer)) this.bind(answer);
    else await this.resolveForCurrentConversation();
  };

  show = () =>
    this.change((workspaces, { workspaceId }) =>
      workspaces.setVisible({ workspaceId, visible: true }),
    );

  /** Answers the tab's id; null when there is none. */
  createTab = async (url?: string): Promise<string | null> => {
    const answer = await this.change((workspaces, { workspaceId }) =>
      workspaces.createTab({ workspaceId, url }),
    );
    return answer?.success ? answer.state.activeTabId : null;
  };

  /** The page may ask before its tab is closed. False where it stays. */
  leaveTab = async (tabId: string): Promise<boolean> => {
    const answer = await this.askOf(tabId, (workspaces, tab) => workspaces.leaveTab(tab));
    // One that can't be asked is gone already.
    return !(answer && 'stays' in answer && answer.stays);
  };

  closeTab = (tabId: string) =>
    this.change((workspaces, { workspaceId }) => workspaces.closeTab({ workspaceId, tabId }));

  activateTab = (tabId: string) =>
    this.change((workspaces, { workspaceId }) => workspaces.activateTab({ workspaceId, tabId }));

  reorderTabs = (tabIds: string[]) =>
    this.change((workspaces, { workspaceId }) => workspaces.reorderTabs({ workspaceId, tabIds }));

  navigateTab = async (tabId: string, url: string): Promise<void> => {
    const answer = await this.change((workspaces, { workspaceId }) =>
      workspaces.navigateTab({ workspaceId, tabId, url }),
    );
    refuse(answer, 'Failed to navigate tab.');
  };

  goBack = (tabId: string) => this.askOf(tabId, (workspaces, tab) => workspaces.goBack(tab));
  goForward = (tabId: string) => this.askOf(tabId, (workspaces, tab) => workspaces.goForward(tab));

  refreshTab = async (tabId: string, isUnasked = false): Promise<void> => {
    const answer = await this.askOf(tabId, (workspaces, tab) =>
      workspaces.refreshTab({ ...tab, isUnasked }),
    );
    refuse(answer, 'Failed to refresh browser tab.');
  };

  runPreview = async (): Promise<void> => {
    const answer = await this.change((workspaces, { workspaceId }) =>
      workspaces.runPreview(workspaceId),
    );
    refuse(answer, 'Failed to start the preview.');
  };

  private bind(answer: ConversationWorkspaceAnswer | Failure): void {
    const { canUseBrowser } = this.getView();
    if (answer.success) {
      this.view.publish({ ...nowhere, canUseBrowser, workspace: answer.state });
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
    this.view.publish({ ...nowhere, canUseBrowser, resolveError, bindingConflict });
  }

  private accept = (incoming: BrowserWorkspaceStateSnapshot): void =>
    this.view.publish((view) => {
      if (view.workspace?.workspaceId !== incoming.workspaceId) return view;
      const workspace = keepNewerSnapshot(view.workspace, incoming);
      return workspace === view.workspace ? view : { ...view, workspace };
    });

  private acceptPreview = ({ workspaceId, previewRuntime }: PreviewStateChange): void =>
    this.view.publish((view) => {
      const { workspace } = view;
      if (workspace?.workspaceId !== workspaceId) return view;
      return { ...view, workspace: { ...workspace, previewRuntime } };
    });

  /** Null while the chat has no browser. */
  private async change(
    request: (
      workspaces: Workspaces,
      workspace: BrowserWorkspaceStateSnapshot,
    ) => Promise<BrowserStateAnswer>,
  ): Promise<BrowserStateAnswer | null> {
    const { workspace } = this.getView();
    if (!this.workspaces || !workspace) return null;
    const answer = await answerTo(request(this.workspaces, workspace));
    if (answer.success) this.accept(answer.state);
    return answer;
  }

  private async askOf<Answer>(
    tabId: string,
    request: (workspaces: Workspaces, tab: BrowserTabRequest) => Promise<Answer>,
  ): Promise<Answer | Failure | null> {
    const { workspace } = this.getView();
    if (!this.workspaces || !workspace) return null;
    return answerTo(request(this.workspaces, { workspaceId: workspace.workspaceId, tabId }));
  }
}

const isConflict = (answer: ConversationWorkspaceAnswer | Failure) =>
  'code' in answer && answer.code === WORKSPACE_BINDING_CONFLICT;

function refuse(answer: { success: boolean; error?: string } | null, otherwise: string): void {
  if (answer && !answer.success) throw new Error(answer.error || otherwise);
}
