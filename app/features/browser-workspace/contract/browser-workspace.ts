import { event, request, synchronousRequest } from '../../../shared/channels/channel';
import type {
  AskedEnvRequest,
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

/** Begins the ids of new chats, until their first message. */
export const DRAFT_CHAT = 'draft:';

/** A tab as the window sees it. */
export interface BrowserTab {
  tabId: string;
  /** Empty for a blank tab. */
  url: string;
  title: string;
  /** The page's icon as a data URL. */
  faviconUrl: string | null;
  isLoading: boolean;
  /** Its page can be seen, though a picture or a script may still be on its way. */
  hasDocument?: boolean;
  /** Its page answers nothing any more. */
  isStuck?: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  lastActiveAt: string;
  /** Both are empty unless the last load failed; the code is a network error's number as text. */
  loadErrorCode: string;
  loadErrorMessage: string;
  /** The chat for which it was opened: chats in one folder share a workspace, but not their pages. */
  conversationId: string | null;
  /** Where its page keeps cookies and storage, if not where its workspace does: it came along as it was. */
  partition?: string;
}

/** Whoever waits for a picture that never comes sees the page, and can leave it. */
export const isPageThere = ({ isLoading, hasDocument }: BrowserTab): boolean =>
  !isLoading || hasDocument === true;

export interface BrowserWorkspaceStateSnapshot {
  workspaceId: string;
  workspaceKey: string;
  projectId: string;
  projectPath: string | null;
  /** Its folder could not be found on the disk, or it has none. */
  degraded: boolean;
  /** Where the guests of its tabs keep cookies and storage. */
  partition: string;
  visible: boolean;
  tabs: BrowserTab[];
  activeTabId: string | null;
  previewConfig: PreviewConfig | null;
  previewRuntime: PreviewRuntimeRecord;
  /** Where the project's app answered last, by the recipe that it still has. */
  previewAddress?: string;
  /** There the preview of another chat answers now. */
  isPreviewReplaced?: boolean;
  /** The recipe came from the chat's former folder, and has not run in this one yet. */
  hasMovedPreview?: boolean;
  /** Pages came along from the chat's former folder, whose browser has kept their sign-ins. */
  hasMovedPages?: boolean;
  /** Rises with each wish to show the running preview. */
  previewOpenRevision: number;
  /** Rises with each wish of an agent to bring the browser to the front. */
  browserOpenRevision: number;
  /** Rises with every snapshot of any workspace: of two, the lower one is out of date. */
  revision: number;
}

export interface ConversationWorkspaceRequest {
  conversationId: string;
  projectId?: string | null;
  projectPath?: string | null;
  /** The new chat that this one was until its first message. */
  draftId?: string | null;
}

export interface RebindRequest {
  conversationId: string;
  projectId?: string | null;
  projectPath: string;
  /** The folder that the user saw as the browser's; another one by now fails the request. */
  expectedBoundProjectPath: string;
  /** True unless told otherwise: the new workspace is shown. */
  reveal?: boolean;
}

export interface BrowserGuestRegistration {
  workspaceId: string;
  tabId: string;
  /** `contentsId` of the guest element. */
  webContentsId: number;
  /** Both or neither. */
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

/** What a page wanted, and pages here can't do. */
export type RefusedWish =
  | { kind: 'download'; url: string }
  /** A window of its own, such as for a sign-in. */
  | { kind: 'window' }
  /** The camera or the microphone. */
  | { kind: 'recording' }
  | { kind: 'printing' }
  /** Another program, such as an editor. */
  | { kind: 'program' };

interface BrowserFailure {
  success: false;
  /** Missing when the workspace or tab is simply gone. */
  error?: string;
  state?: null;
}

export const WORKSPACE_BINDING_CONFLICT = 'workspace_binding_conflict';

/** The chat's browser belongs to another folder; `rebindConversationToProject` can move it. */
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
  request<[payload: Payload], BrowserStateAnswer>(name, 1);

/** The in-app browser's channels, by operation. */
export const BROWSER_WORKSPACE_IPC = {
  resolveForConversation: request<
    [conversation: ConversationWorkspaceRequest],
    ConversationWorkspaceAnswer
  >('browserWorkspace:resolveForConversation', 1),
  rebindConversationToProject: request<[rebind: RebindRequest], ConversationWorkspaceAnswer>(
    'browserWorkspace:rebindConversationToProject',
    1,
  ),
  getState: stateRequest<string>('browserWorkspace:getState'),
  setVisible: stateRequest<{ workspaceId: string; visible: boolean }>(
    'browserWorkspace:setVisible',
  ),
  registerGuest: stateRequest<BrowserGuestRegistration>('browserWorkspace:registerGuest'),
  unregisterGuest: stateRequest<BrowserGuestRegistration>('browserWorkspace:unregisterGuest'),
  updateGuestViewport: request<[viewport: BrowserGuestViewport], BrowserAnswer>(
    'browserWorkspace:updateGuestViewport',
    1,
  ),
  /** An address that can't be opened gives a blank tab. The tab is activated unless told otherwise. */
  createTab: stateRequest<{ workspaceId: string; url?: string; activate?: boolean }>(
    'browserWorkspace:createTab',
  ),
  /** Lets the page ask its user before its tab is closed. */
  leaveTab: request<[tab: BrowserTabRequest], { stays: boolean }>('browserWorkspace:leaveTab', 1),
  closeTab: stateRequest<BrowserTabRequest>('browserWorkspace:closeTab'),
  activateTab: stateRequest<BrowserTabRequest>('browserWorkspace:activateTab'),
  reorderTabs: stateRequest<{ workspaceId: string; tabIds: string[] }>(
    'browserWorkspace:reorderTabs',
  ),
  /** Succeeds also when the page fails to load: the tab then says why. */
  navigateTab: stateRequest<BrowserTabRequest & { url: string }>('browserWorkspace:navigateTab'),
  /** The workspaces in whose pages the user would lose what he has written. */
  listWritten: request<[], string[]>('browserWorkspace:listWritten', 0),
  goBack: request<[tab: BrowserTabRequest], BrowserAnswer>('browserWorkspace:goBack', 1),
  goForward: request<[tab: BrowserTabRequest], BrowserAnswer>('browserWorkspace:goForward', 1),
  /** Where the user has not asked for it, a page in which he has written stays as it is. */
  refreshTab: request<[tab: BrowserTabRequest & { isUnasked?: boolean }], BrowserAnswer>(
    'browserWorkspace:refreshTab',
    1,
  ),
  resolveLinkFavicon: request<[href: string], LinkFaviconAnswer>(
    'browserWorkspace:resolveLinkFavicon',
    1,
  ),
  /** Asks the user in a dialog; its token lets one recipe with this shell command be saved. */
  requestShellApproval: request<
    [request: ShellApprovalRequest],
    ({ success: true } & ShellApprovalGrant) | BrowserFailure
  >('browserWorkspace:requestShellApproval', 1),
  updatePreviewConfig: stateRequest<PreviewConfigUpdate>('browserWorkspace:updatePreviewConfig'),
  /** Succeeds also when the server fails to start: the state then says why. */
  runPreview: stateRequest<string>('browserWorkspace:runPreview'),
  deletePreviewConfig: stateRequest<string>('browserWorkspace:deletePreviewConfig'),
  getPendingEnvRequest: request<
    [conversationId: string],
    { success: true; request: AskedEnvRequest | null } | BrowserFailure
  >('browserWorkspace:getPendingEnvRequest', 1),
  /** The chats whose agents wait for values. */
  listEnvRequests: request<[], { success: true; waiting: WaitingChat[] } | BrowserFailure>(
    'browserWorkspace:listEnvRequests',
    0,
  ),
  /** One answer at a time: the next comes when this one has been acknowledged. */
  getPendingEnvResumption: request<
    [conversationId: string],
    { success: true; resumption: PendingEnvResumption | null } | BrowserFailure
  >('browserWorkspace:getPendingEnvResumption', 1),
  ackPendingEnvResumption: request<[requestId: string], BrowserAnswer>(
    'browserWorkspace:ackPendingEnvResumption',
    1,
  ),
  submitPendingEnvRequest: request<[submission: EnvRequestSubmission], EnvRequestAnswer>(
    'browserWorkspace:submitPendingEnvRequest',
    1,
  ),
  dismissPendingEnvRequest: request<[dismissal: EnvRequestDismissal], EnvRequestAnswer>(
    'browserWorkspace:dismissPendingEnvRequest',
    1,
  ),
  /** The chats for which something runs here, or waits for the user. */
  listBusyConversations: request<[], { success: true; conversationIds: string[] } | BrowserFailure>(
    'browserWorkspace:listBusyConversations',
    0,
  ),
  /** Ends what runs for this chat alone. Its pages stay, and what they have stored. */
  restConversation: request<[conversationId: string], BrowserAnswer>(
    'browserWorkspace:restConversation',
    1,
  ),
  teardownConversation: request<[conversationId: string], BrowserAnswer>(
    'browserWorkspace:teardownConversation',
    1,
  ),
  teardownProject: request<[project: ProjectTeardownRequest], ProjectTeardownAnswer>(
    'browserWorkspace:teardownProject',
    1,
  ),
  envRequestChanged: event<EnvRequestChange>('browserWorkspace:envRequestChanged'),
  stateChanged: event<BrowserWorkspaceStateSnapshot>('browserWorkspace:stateChanged'),
  guestInteraction: event<BrowserGuestInteraction>('browserWorkspace:guestInteraction'),
  wishRefused: event<BrowserTabRequest & { wish: RefusedWish }>('browserWorkspace:wishRefused'),
  previewStateChanged: event<PreviewStateChange>('browserWorkspace:previewStateChanged'),
};

/** What a guest's page tells the element that holds it, as the detail's `channel`. */
export const BROWSER_WORKSPACE_GUEST_CHANNELS = {
  /** With "pointer" or "scroll". */
  interaction: 'browserWorkspace:guest:interaction',
} as const;

/** Asks the main process whether the running call of a tool may still change the page. */
export const BROWSER_MUTATION_AUTH_CHANNEL = synchronousRequest<[token: unknown], boolean>(
  'browserWorkspace:authorize-mutation',
);
