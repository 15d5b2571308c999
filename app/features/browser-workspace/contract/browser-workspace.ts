import {
  createEventChannel,
  createRequestChannel,
  createSynchronousRequestChannel,
} from '../../../shared/channels/channel';
import type {
  DisplayedEnvRequest,
  EnvRequestAnswer,
  EnvRequestChange,
  EnvRequestDismissal,
  EnvRequestSubmission,
  PendingEnvResumption,
  WaitingChat,
} from './env-requests';
import type {
  PreviewConfig,
  PreviewConfigUpdate,
  PreviewRuntimeRecord,
  PreviewStateChange,
  ShellApprovalGrant,
  ShellApprovalRequest,
} from './previews';

/** The prefix of the temporary IDs that chats have until their first message is sent. */
export const DRAFT_CHAT_ID_PREFIX = 'draft:';

/** The state of a browser tab, as the main process sends it to the window. */
export interface BrowserTab {
  tabId: string;
  /** An empty string if the tab is blank. */
  url: string;
  title: string;
  /** The page's icon as a data URL. */
  faviconUrl: string | null;
  isLoading: boolean;
  /** Whether the page has content to show, although images or scripts may still be loading. */
  hasDocument?: boolean;
  /** Whether the page has stopped responding. */
  isStuck?: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  lastActiveAt: string;
  /**
   * The code of the error if the last load failed, such as "-105" or "page_crashed". Empty if there is no error, or if
   * it has no code.
   */
  loadErrorCode: string;
  loadErrorMessage: string;
  /**
   * The chat for which the tab was opened. Chats that work in the same folder share a workspace, but each has its own
   * tabs.
   */
  conversationId: string | null;
  /**
   * The page's storage partition, if it differs from that of the workspace. An open page keeps its partition when its
   * chat moves to another folder.
   */
  partition?: string;
}

/** Returns whether the page can be shown, even if some of its images or scripts are still loading. */
export const canShowPage = ({ isLoading, hasDocument }: BrowserTab): boolean =>
  !isLoading || hasDocument === true;

export interface BrowserWorkspaceStateSnapshot {
  workspaceId: string;
  workspaceKey: string;
  projectId: string;
  projectPath: string | null;
  /** Whether the workspace has no folder, or its folder can't be found on the disk. */
  degraded: boolean;
  /** The storage partition in which the pages of the workspace keep cookies and other data. */
  partition: string;
  visible: boolean;
  tabs: BrowserTab[];
  activeTabId: string | null;
  previewConfig: PreviewConfig | null;
  previewRuntime: PreviewRuntimeRecord;
  /** The address at which the development server was last reachable with the current preview configuration. */
  previewAddress?: string;
  /** Whether this workspace's preview has stopped, and another chat's preview now uses its address. */
  isPreviewReplaced?: boolean;
  /**
   * Whether the preview configuration comes from the chat's previous folder, and the preview hasn't been started in the
   * new folder yet.
   */
  hasMovedPreview?: boolean;
  /**
   * Whether pages were moved here from the chat's previous folder and have to be loaded again. The user may have to
   * sign in to them again, because cookies aren't moved.
   */
  hasMovedPages?: boolean;
  /** A counter that increases each time the window should show the page of the running preview. */
  previewOpenRevision: number;
  /** A counter that increases each time an agent asks to bring the browser to the front. */
  browserOpenRevision: number;
  /**
   * A counter that increases with every snapshot of any workspace, so that the window can ignore snapshots that arrive
   * late.
   */
  revision: number;
}

export interface ConversationWorkspaceRequest {
  conversationId: string;
  projectId?: string | null;
  projectPath?: string | null;
  /** The temporary ID that the chat had until its first message was sent. */
  draftId?: string | null;
}

export interface RebindRequest {
  conversationId: string;
  projectId?: string | null;
  projectPath: string;
  expectedBoundProjectPath: string;
  /** Whether to show the new workspace. Defaults to true. */
  reveal?: boolean;
}

export interface BrowserGuestRegistration {
  workspaceId: string;
  tabId: string;
  /** The ID of the guest page. The element that shows the page has the same ID in `contentsId`. */
  webContentsId: number;
  /** The width and the height are either both set or both missing. */
  viewportWidth?: number;
  viewportHeight?: number;
}

export type BrowserGuestViewport = Required<BrowserGuestRegistration>;

export interface BrowserTabRequest {
  workspaceId: string;
  tabId: string;
}

export interface BrowserGuestInteraction extends BrowserTabRequest {
  type: 'pointer' | 'scroll';
}

/** A request that a web page has made and that the built-in browser refuses. */
export type RefusedPageRequest =
  | { kind: 'download'; url: string }
  | { kind: 'window' }
  /** The page requested access to the camera or the microphone. */
  | { kind: 'recording' }
  | { kind: 'printing' }
  | { kind: 'program' };

interface BrowserFailure {
  success: false;
  /** A message for the user. It is missing if the workspace or tab no longer exists. */
  error?: string;
  state?: null;
}

export const WORKSPACE_BINDING_CONFLICT = 'workspace_binding_conflict';

/**
 * The chat's browser belongs to another folder. `rebindConversationToProject` can give the chat a browser for the
 * requested folder.
 */
interface BrowserBindingConflict extends BrowserFailure {
  error: string;
  code: typeof WORKSPACE_BINDING_CONFLICT;
  boundProjectPath: string;
  requestedProjectPath: string;
}

export type BrowserStateAnswer =
  { success: true; state: BrowserWorkspaceStateSnapshot } | BrowserFailure;

export type ConversationWorkspaceAnswer =
  | { success: true; workspaceId: string; state: BrowserWorkspaceStateSnapshot }
  | (BrowserFailure & { code?: undefined })
  | BrowserBindingConflict;

export type BrowserAnswer = { success: true } | BrowserFailure;

interface LinkFaviconAnswer {
  success: boolean;
  faviconUrl: string | null;
}

export interface ProjectTeardownRequest {
  projectId: string;
  projectPath?: string | null;
}

type ProjectTeardownAnswer = { success: true; removedWorkspaceIds: string[] } | BrowserFailure;

const stateRequest = <Payload>(name: string) =>
  createRequestChannel<[payload: Payload], BrowserStateAnswer>(name, 1);

/** The channels of the built-in browser between the window and the main process. */
export const BROWSER_WORKSPACE_IPC = {
  resolveForConversation: createRequestChannel<
    [conversation: ConversationWorkspaceRequest],
    ConversationWorkspaceAnswer
  >('browserWorkspace:resolveForConversation', 1),
  rebindConversationToProject: createRequestChannel<
    [rebind: RebindRequest],
    ConversationWorkspaceAnswer
  >('browserWorkspace:rebindConversationToProject', 1),
  getState: stateRequest<string>('browserWorkspace:getState'),
  setVisible: stateRequest<{ workspaceId: string; visible: boolean }>(
    'browserWorkspace:setVisible',
  ),
  registerGuest: stateRequest<BrowserGuestRegistration>('browserWorkspace:registerGuest'),
  unregisterGuest: stateRequest<BrowserGuestRegistration>('browserWorkspace:unregisterGuest'),
  updateGuestViewport: createRequestChannel<[viewport: BrowserGuestViewport], BrowserAnswer>(
    'browserWorkspace:updateGuestViewport',
    1,
  ),
  /**
   * Opens the address in a new tab, or a blank tab if the address is invalid. Activates the tab unless `activate` is
   * false.
   */
  createTab: stateRequest<{ workspaceId: string; url?: string; activate?: boolean }>(
    'browserWorkspace:createTab',
  ),
  /**
   * Lets the page ask the user for confirmation before its tab is closed. `stays` is true if the user wants to keep the
   * tab open.
   */
  leaveTab: createRequestChannel<[tab: BrowserTabRequest], { stays: boolean }>(
    'browserWorkspace:leaveTab',
    1,
  ),
  closeTab: stateRequest<BrowserTabRequest>('browserWorkspace:closeTab'),
  activateTab: stateRequest<BrowserTabRequest>('browserWorkspace:activateTab'),
  reorderTabs: stateRequest<{ workspaceId: string; tabIds: string[] }>(
    'browserWorkspace:reorderTabs',
  ),
  /** Succeeds even if the page can't be loaded. The error is then in the tab's state. */
  navigateTab: stateRequest<BrowserTabRequest & { url: string }>('browserWorkspace:navigateTab'),
  /** Returns the IDs of the workspaces with pages that contain unsaved input from the user. */
  listWritten: createRequestChannel<[], string[]>('browserWorkspace:listWritten', 0),
  goBack: createRequestChannel<[tab: BrowserTabRequest], BrowserAnswer>(
    'browserWorkspace:goBack',
    1,
  ),
  goForward: createRequestChannel<[tab: BrowserTabRequest], BrowserAnswer>(
    'browserWorkspace:goForward',
    1,
  ),
  /**
   * Reloads a page. If `isUnasked` is true, the user didn't request this, and a page with unsaved input isn't reloaded.
   */
  refreshTab: createRequestChannel<
    [tab: BrowserTabRequest & { isUnasked?: boolean }],
    BrowserAnswer
  >('browserWorkspace:refreshTab', 1),
  resolveLinkFavicon: createRequestChannel<[href: string], LinkFaviconAnswer>(
    'browserWorkspace:resolveLinkFavicon',
    1,
  ),
  /**
   * Asks the user in a dialog to approve a shell command. The returned token allows one preview configuration with
   * this command to be saved.
   */
  requestShellApproval: createRequestChannel<
    [request: ShellApprovalRequest],
    ({ success: true } & ShellApprovalGrant) | BrowserFailure
  >('browserWorkspace:requestShellApproval', 1),
  updatePreviewConfig: stateRequest<PreviewConfigUpdate>('browserWorkspace:updatePreviewConfig'),
  /** Succeeds even if the server can't be started. The error is then in `previewRuntime`. */
  runPreview: stateRequest<string>('browserWorkspace:runPreview'),
  deletePreviewConfig: stateRequest<string>('browserWorkspace:deletePreviewConfig'),
  getPendingEnvRequest: createRequestChannel<
    [conversationId: string],
    { success: true; request: DisplayedEnvRequest | null } | BrowserFailure
  >('browserWorkspace:getPendingEnvRequest', 1),
  /** Returns the chats whose agents have asked the user for environment values. */
  listEnvRequests: createRequestChannel<
    [],
    { success: true; waiting: WaitingChat[] } | BrowserFailure
  >('browserWorkspace:listEnvRequests', 0),
  /**
   * The user's answers to an agent's requests for environment values are queued until the agent has received them.
   * Returns the oldest answer in the queue. Call `ackPendingEnvResumption` to remove it from the queue.
   */
  getPendingEnvResumption: createRequestChannel<
    [conversationId: string],
    { success: true; resumption: PendingEnvResumption | null } | BrowserFailure
  >('browserWorkspace:getPendingEnvResumption', 1),
  ackPendingEnvResumption: createRequestChannel<[requestId: string], BrowserAnswer>(
    'browserWorkspace:ackPendingEnvResumption',
    1,
  ),
  submitPendingEnvRequest: createRequestChannel<
    [submission: EnvRequestSubmission],
    EnvRequestAnswer
  >('browserWorkspace:submitPendingEnvRequest', 1),
  dismissPendingEnvRequest: createRequestChannel<
    [dismissal: EnvRequestDismissal],
    EnvRequestAnswer
  >('browserWorkspace:dismissPendingEnvRequest', 1),
  /** Returns the chats for which a preview is running or a request for environment values is waiting for the user. */
  listBusyConversations: createRequestChannel<
    [],
    { success: true; conversationIds: string[] } | BrowserFailure
  >('browserWorkspace:listBusyConversations', 0),
  /**
   * Records that the chat was archived. Keeps the chat's tabs, but stops its preview if no other chat needs the
   * preview.
   */
  restConversation: createRequestChannel<[conversationId: string], BrowserAnswer>(
    'browserWorkspace:restConversation',
    1,
  ),
  teardownConversation: createRequestChannel<[conversationId: string], BrowserAnswer>(
    'browserWorkspace:teardownConversation',
    1,
  ),
  teardownProject: createRequestChannel<[project: ProjectTeardownRequest], ProjectTeardownAnswer>(
    'browserWorkspace:teardownProject',
    1,
  ),
  envRequestChanged: createEventChannel<EnvRequestChange>('browserWorkspace:envRequestChanged'),
  stateChanged: createEventChannel<BrowserWorkspaceStateSnapshot>('browserWorkspace:stateChanged'),
  guestInteraction: createEventChannel<BrowserGuestInteraction>(
    'browserWorkspace:guestInteraction',
  ),
  wishRefused: createEventChannel<BrowserTabRequest & { wish: RefusedPageRequest }>(
    'browserWorkspace:wishRefused',
  ),
  previewStateChanged: createEventChannel<PreviewStateChange>(
    'browserWorkspace:previewStateChanged',
  ),
};

/** The channels on which a guest page sends messages to the element that contains it. */
export const BROWSER_WORKSPACE_GUEST_CHANNELS = {
  interaction: 'browserWorkspace:guest:interaction',
} as const;

/** Asks the main process whether the tool call with this token may still change the page. */
export const BROWSER_MUTATION_AUTH_CHANNEL = createSynchronousRequestChannel<
  [token: unknown],
  boolean
>('browserWorkspace:authorize-mutation');
