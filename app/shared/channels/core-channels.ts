/*
 * Declares the channels between the window and the main process as groups of typed constants. A
 * request names its argument tuple, its answer and the number of its arguments; an event carries
 * one payload, a signal carries none, and a message gets no answer. Several groups pair a request
 * for the current state with an event for later changes, so a page can ask once and then follow
 * the events. The declarations hold no state and do no work themselves; the strings are what both
 * sides have to agree on.
 */
import type { AuthErrorProvider, LoginErrorEnvelope } from '../auth-error';
import { event, message, request, signal } from './channel';
import type { AuthUser, DesktopSessionSnapshot, PromptLinkPayload } from '../desktop-session';
import type { DesktopSetupStatus } from '../desktop-setup';
import type { IpcResult, ServiceRecord } from '../ipc-result';
import type { RendererDiagnosticEvent } from '../renderer-diagnostics';

/** The channels of the application itself, grouped as the window's bridge offers them. */

export const applicationChannels = {
  restart: request<[], void>('app:restart', 0),
  setThemeSource: request<[source: string], void>('theme:set-source', 1),
  openExternal: request<[url: string], IpcResult>('shell:open-external', 1),
};

/**
 * A page can read the focus state once with isFocused and then follow the boolean that
 * onFocusChanged delivers. toggleMaximize and setOnboardingMode also answer with a boolean, while
 * close and minimize answer with nothing.
 */
export const windowChannels = {
  close: request<[], void>('window:close', 0),
  minimize: request<[], void>('window:minimize', 0),
  toggleMaximize: request<[], boolean>('window:toggle-maximize', 0),
  setOnboardingMode: request<[enabled: boolean], boolean>('window:set-onboarding-mode', 1),
  isFocused: request<[], boolean>('window:is-focused', 0),
  onFocusChanged: event<boolean>('window:focus-changed'),
};

export const diagnosticsChannels = {
  getConsent: request<[], ServiceRecord>('diagnostics:get-consent', 0),
  setConsent: request<[enabled: boolean], ServiceRecord>('diagnostics:set-consent', 1),
};

/**
 * Sent as a message, so the page gets no answer and can't tell from this channel whether the event
 * was handled.
 */
export const rendererDiagnosticEvent = message<[event: RendererDiagnosticEvent]>(
  'diagnostics:renderer-event',
);

/**
 * The answer and the event have the same type, so one function can process both.
 */
export const desktopSetupChannels = {
  getStatus: request<[], DesktopSetupStatus>('desktop-setup:get-status', 0),
  onStatus: event<DesktopSetupStatus>('desktop-setup:status'),
};

/**
 * Here gitUpdatedAt may be null but not left out, so a caller without a time has to pass null. A
 * prompt submission is settled by the conversation's id together with the client's message id, and
 * cancelConversation likewise needs the id of the command besides that of the conversation.
 */
export const sidecarChannels = {
  recoverRuntime: request<[], IpcResult>('sidecar:recover-runtime', 0),
  submitPrompt: request<[payload: ServiceRecord], ServiceRecord>('sidecar:submit-prompt', 1),
  settlePromptSubmission: request<
    [ids: { conversationId: string; clientMessageId: string }],
    { success: boolean }
  >('sidecar:settle-prompt-submission', 1),
  prepareConversation: request<
    [conversationId: string, gitUpdatedAt: string | null],
    { success: boolean }
  >('sidecar:prepare-conversation', 2),
  updatePermissionMode: request<
    [
      payload: {
        conversationId: string;
        /**
         * The accepted modes are spelled out here, so a new mode has to be added to this union
         * before the window can send it.
         */
        permissionMode: 'ask_first' | 'project_access' | 'full_access';
      },
    ],
    IpcResult
  >('sidecar:update-permission-mode', 1),
  cancelConversation: request<[conversationId: string, targetCommandId: string], IpcResult>(
    'sidecar:cancel-conversation',
    2,
  ),
  onEvent: event<ServiceRecord>('sidecar:event'),
};

/**
 * The conversation's id may be null in respondToPermission, but the channels for tool calls and
 * background tasks require one. The disconnect, reconnected and ready signals only say that
 * something happened; a receiver that needs details has to request them, for example with
 * getStatus.
 */
export const backendChannels = {
  getTools: request<[], ServiceRecord>('backend:get-tools', 0),
  getStatus: request<[], ServiceRecord>('backend:status', 0),
  onError: event<{ message: string }>('backend:error'),
  getPermissionSnapshot: request<[], ServiceRecord>('backend:get-permission-snapshot', 0),
  onPermissionSnapshot: event<ServiceRecord>('backend:permission-snapshot'),
  respondToPermission: request<
    [requestId: string, conversationId: string | null, response: ServiceRecord],
    IpcResult<{ settled?: boolean }>
  >('backend:respond-permission', 3),
  registerToolCallOwner: request<[toolCallId: string, conversationId: string], IpcResult>(
    'backend:register-tool-call-owner',
    2,
  ),
  onTaskEvent: event<ServiceRecord>('backend:task-event'),
  subscribeTaskOutput: request<[taskId: string, conversationId: string], IpcResult>(
    'backend:subscribe-task-output',
    2,
  ),
  unsubscribeTaskOutput: request<[taskId: string, conversationId: string], IpcResult>(
    'backend:unsubscribe-task-output',
    2,
  ),
  listBackgroundTasks: request<[projectPath: string, conversationId: string], ServiceRecord>(
    'backend:list-background-tasks',
    2,
  ),
  stopBackgroundTask: request<
    [projectPath: string, taskId: string, conversationId: string],
    IpcResult
  >('backend:stop-background-task', 3),
  onDisconnect: signal('backend:disconnect'),
  onReconnecting: event<{ attempt: number }>('backend:reconnecting'),
  onReconnected: signal('backend:reconnected'),
  onRuntimeAvailability: event<ServiceRecord>('backend:runtime-availability'),
  onReady: signal('backend:ready'),
};

/**
 * The failed variants of getId and getMachineId set the id to null instead of leaving it out, so
 * the field can be read without checking success first. Only getMachineId declares an error text
 * in that variant.
 */
export const sessionChannels = {
  getId: request<[], IpcResult<{ sessionId: string }> | { success: false; sessionId: null }>(
    'session:get-id',
    0,
  ),
  getMachineId: request<
    [],
    IpcResult<{ machineId: string }> | { success: false; machineId: null; error: string }
  >('session:get-machine-id', 0),
  pickFolder: request<[], ServiceRecord>('session:pick-folder', 0),
  validateProjectName: request<[name: string], string | null>('session:validate-project-name', 1),
  createProjectFolder: request<[projectName: string, starter: string], IpcResult<{ path: string }>>(
    'session:create-project-folder',
    2,
  ),
};

/**
 * Apart from beginLogin, beginLink and the two requests for pending links, the requests answer
 * with a whole session snapshot, the same type that onSessionChanged delivers. The first two
 * answer with nothing, so their completion doesn't tell whether the user is signed in. The
 * argument of the pending link requests is optional but still counted, hence the 1.
 */
export const authChannels = {
  beginLogin: request<[provider: AuthErrorProvider], void>('auth:begin-login', 1),
  beginLink: request<[provider: AuthErrorProvider], void>('auth:begin-link', 1),
  getSession: request<[], DesktopSessionSnapshot>('auth:get-session', 0),
  bootstrapSession: request<[], DesktopSessionSnapshot>('auth:bootstrap-session', 0),
  acquireAccessToken: request<[], DesktopSessionSnapshot>('auth:acquire-access-token', 0),
  reportUnauthorized: request<[generation: number], DesktopSessionSnapshot>(
    'auth:report-unauthorized',
    1,
  ),
  retrySession: request<[], DesktopSessionSnapshot>('auth:retry-session', 0),
  resumeSession: request<[], DesktopSessionSnapshot>('auth:resume-session', 0),
  logout: request<[], DesktopSessionSnapshot>('auth:logout', 0),
  updateUser: request<[user: AuthUser], DesktopSessionSnapshot>('auth:update-user', 1),
  consumePendingInviteLink: request<[expectedToken?: string], string | null>(
    'auth:consume-pending-invite-link',
    1,
  ),
  consumePendingPromptLink: request<[expected?: PromptLinkPayload], PromptLinkPayload | null>(
    'navigation:consume-pending-prompt-link',
    1,
  ),
  onSessionChanged: event<DesktopSessionSnapshot>('auth:session-changed'),
  onInviteLink: event<{ token: string }>('auth:invite-link'),
  onPromptLink: event<PromptLinkPayload>('navigation:prompt-link'),
};

/** A login error waits in the main process until the window has shown it. */
export const loginErrorChannels = {
  raised: event<unknown>('auth:login-error'),
  getPending: request<[], LoginErrorEnvelope | null>('auth:get-pending-login-error', 0),
  acknowledge: request<[id: string], boolean>('auth:ack-login-error', 1),
};

/**
 * Builds the three channels of one provider from its name: "codex" gives
 * "credentials:codex-oauth-status", "credentials:codex-oauth-connect" and
 * "credentials:codex-oauth-disconnect". Changing a name here therefore changes all three strings,
 * which the handlers have to match.
 */
const providerSignIn = (name: 'codex' | 'openrouter') => ({
  status: request<[], ServiceRecord>(`credentials:${name}-oauth-status`, 0),
  connect: request<[], ServiceRecord>(`credentials:${name}-oauth-connect`, 0),
  disconnect: request<[], ServiceRecord>(`credentials:${name}-oauth-disconnect`, 0),
});

/**
 * Saving and deleting keys declare only a successful answer, so a failure has to reach the caller
 * as an error of the request. In validateProvider, apiKey and useSaved are both optional, and the
 * type doesn't stop a caller from giving both or neither.
 */
export const credentialChannels = {
  validateProvider: request<
    [request: { provider: string; apiKey?: string; useSaved?: boolean }],
    ServiceRecord
  >('credentials:validate-provider', 1),
  saveApiKeys: request<[keys: ServiceRecord, validations: ServiceRecord], { success: true }>(
    'credentials:save-api-keys',
    2,
  ),
  deleteApiKey: request<[provider: string], { success: true }>('credentials:delete-api-key', 1),
  detectMachine: request<[force: boolean], ServiceRecord>('credentials:detect-machine', 1),
  recheckMachine: request<[], ServiceRecord>('credentials:recheck-machine', 0),
  codexOAuth: providerSignIn('codex'),
  openRouterOAuth: providerSignIn('openrouter'),
};

/**
 * Unlike the provider sign-ins above, disconnect needs the id of the account, so the caller must
 * know it beforehand.
 */
export const googleDriveChannels = {
  status: request<[], ServiceRecord>('google-drive:status', 0),
  connect: request<[], ServiceRecord>('google-drive:connect', 0),
  disconnect: request<[googleAccountId: string], ServiceRecord>('google-drive:disconnect', 1),
};

/**
 * The requests and the event share one payload type, so a page can pass answers and later changes
 * to the same code.
 */
export const updateChannels = {
  getState: request<[], ServiceRecord>('app-update:get-state', 0),
  checkForUpdates: request<[], ServiceRecord>('app-update:check', 0),
  downloadUpdate: request<[], ServiceRecord>('app-update:download', 0),
  restartToUpdate: request<[], ServiceRecord>('app-update:restart-and-install', 0),
  onStateChanged: event<ServiceRecord>('app-update:state-changed'),
};

/**
 * Failures arrive in two ways: readFile and writeFile have no failed answer and can only reject,
 * while the others answer with an IpcResult that has to be checked. statProjectFile returns the
 * same size and modifiedAt as readProjectFileBytes, which lets a caller compare them without
 * transferring the content.
 */
export const fileChannels = {
  readFile: request<[path: string], string>('read-file', 1),
  writeFile: request<[path: string, content: string], void>('write-file', 2),
  readProjectFileBytes: request<
    [path: string],
    IpcResult<{ data: Uint8Array; size: number; modifiedAt: number }>
  >('file-preview:read-project-bytes', 1),
  statProjectFile: request<[path: string], IpcResult<{ size: number; modifiedAt: number }>>(
    'file-preview:stat-project-file',
    1,
  ),
  saveProjectFileAs: request<[path: string, suggestedName: string], IpcResult>(
    'file-preview:save-project-as',
    2,
  ),
  openProjectFileDefault: request<[path: string], IpcResult>(
    'file-preview:open-project-default',
    1,
  ),
  saveBytesAs: request<[data: Uint8Array, suggestedName: string], IpcResult>(
    'file-preview:save-bytes-as',
    2,
  ),
  openBytesDefault: request<[data: Uint8Array, suggestedName: string], IpcResult>(
    'file-preview:open-bytes-default',
    2,
  ),
  openTerminalAtPath: request<[path: string], IpcResult>('project:open-terminal', 1),
  openFinderAtPath: request<[path: string], IpcResult>('project:open-finder', 1),
};

export interface FileWatchEvent {
  subscriptionId: string;
  /**
   * Other fields are unknown to the compiler and must be checked before use.
   */
  [field: string]: unknown;
}

/**
 * The changed event is one channel for all subscriptions. A receiver has to compare the event's
 * subscriptionId with the one that subscribe returned, and needs the same id to unsubscribe.
 */
export const fileWatchChannels = {
  subscribe: request<[path: string], IpcResult<{ subscriptionId: string }>>(
    'file-watch:subscribe',
    1,
  ),
  unsubscribe: request<[subscriptionId: string], unknown>('file-watch:unsubscribe', 1),
  changed: event<FileWatchEvent>('file-watch:event'),
};

/**
 * A preview is closed by its id, whereas open and setBounds take a whole record. Only open has an
 * answer with data; the other two merely confirm success.
 */
export const wireframePreviewChannels = {
  open: request<[payload: ServiceRecord], ServiceRecord>('wireframePreview:open', 1),
  setBounds: request<[payload: ServiceRecord], { success: true }>('wireframePreview:setBounds', 1),
  close: request<[previewId: string], { success: true }>('wireframePreview:close', 1),
};
