import type { IpcResult, ServiceRecord } from '../ipc-result';
import { event, request, signal } from './channel';

/** Whether agents can work on this computer, and what is in the way. Times are ISO texts. */
export interface BackendStatus {
  /** An agent runtime is there and answers. */
  ready: boolean;
  mode: string;
  /** To the cloud service. */
  runtimeConnected: boolean;
  runtimePromptSubmissionAvailable: boolean;
  runtimeReconnecting: boolean;
  sessionActive: boolean;
  sidecarStatus: string;
  runtimePhase: string;
  runtimeAttempt: number;
  runtimeError: string | null;
  runtimeRetryable: boolean;
  runtimeReasonCode: string | null;
  runtimeNextRetryAt: string | null;
  runtimeLastReadyAt: string | null;
  hostActionsAvailable: boolean;
  hostActionsState: string;
  hostActionsError: string | null;
  hostActionsNextRetryAt: string | null;
}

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

export const backendChannels = {
  getTools: request<[], ServiceRecord>('backend:get-tools', 0),
  getStatus: request<[], BackendStatus>('backend:status', 0),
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
  onRuntimeAvailability: event<BackendStatus>('backend:runtime-availability'),
  onReady: signal('backend:ready'),
};
