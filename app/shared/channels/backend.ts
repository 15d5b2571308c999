/*
 * Declares how the window controls agents through the main process and learns about their state.
 * Requests carry prompts, permission decisions and commands for background tasks; events report
 * permission snapshots, task changes and the state of the connection. BackendStatus is both the
 * answer to getStatus and the payload of onRuntimeAvailability, and PermissionSnapshot is shared
 * in the same way, so a receiver can handle the answer and the later events with the same code.
 */
import type { BackgroundTaskSummary, TaskEvent } from '../background-task';
import type { IpcResult, ServiceRecord } from '../ipc-result';
import type { PermissionMode } from '../permission-mode';
import type { PermissionDecision, PermissionSnapshot } from '../permission-prompt';
import type { PromptSubmissionPayload, PromptSubmissionResult } from '../prompt-submission';
import {
  createEventChannel,
  createEventChannelWithoutArguments,
  createRequestChannel,
} from './channel';

/** The state of the agent runtime's connection to the cloud service. */
export type RuntimePhase =
  | 'starting'
  | 'unconfigured'
  | 'authenticating'
  | 'connecting'
  | 'registering'
  | 'ready'
  | 'reconnecting'
  | 'auth_required'
  | 'unavailable'
  | 'stopping';

export type HostActionsState =
  'idle' | 'connecting' | 'connected' | 'reconnecting' | 'retrying' | 'stopped';

/** An unmet requirement for running agents on this computer. */
export interface MissingRequirement {
  name: 'application' | 'runtime' | 'folders' | 'cloud-service' | 'host-operations';
  hasFailed: boolean;
  /** The cause of the failure, if known. */
  reason: string | null;
}

/** Whether agents can work on this computer, and if not, the reason. Times are in ISO 8601. */
export interface BackendStatus {
  /** Whether the connection to the agent runtime has been set up. The runtime itself may not be ready yet. */
  ready: boolean;
  mode: string;
  /** Whether the agent runtime is connected to the cloud service. */
  runtimeConnected: boolean;
  /**
   * Separate from runtimeConnected: the type allows a connected runtime for which this is false,
   * so neither flag can stand in for the other.
   */
  runtimePromptSubmissionAvailable: boolean;
  runtimeReconnecting: boolean;
  sessionActive: boolean;
  /**
   * Its "ready" is not the "ready" of runtimePhase or the ready flag above. The type does not link
   * the three, so each has to be read by itself.
   */
  sidecarStatus: 'stopped' | 'starting' | 'ready' | 'error';
  runtimePhase: RuntimePhase;
  runtimeAttempt: number;
  runtimeError: string | null;
  runtimeRetryable: boolean;
  runtimeReasonCode: string | null;
  /**
   * Text, unlike expiresAt in DesktopSessionSnapshot, which counts milliseconds, so the two can't
   * be compared without conversion.
   */
  runtimeNextRetryAt: string | null;
  runtimeLastReadyAt: string | null;
  hostActionsAvailable: boolean;
  hostActionsState: HostActionsState;
  hostActionsError: string | null;
  hostActionsNextRetryAt: string | null;
  /** The first requirement for running agents that isn't met; null if all are met. */
  missingLink: MissingRequirement | null;
}

/**
 * The number that ends each request is the length of its argument tuple, and the type of
 * createRequestChannel rejects a different one. Optional arguments count too: prepareConversation
 * may be called with one argument but declares 2, because with 1 the value of gitUpdatedAt would
 * be dropped.
 */
export const sidecarChannels = {
  recoverRuntime: createRequestChannel<[], IpcResult>('sidecar:recover-runtime', 0),
  submitPrompt: createRequestChannel<[payload: PromptSubmissionPayload], PromptSubmissionResult>(
    'sidecar:submit-prompt',
    1,
  ),
  settlePromptSubmission: createRequestChannel<
    [ids: { conversationId: string; clientMessageId: string }],
    { success: boolean }
  >('sidecar:settle-prompt-submission', 1),
  prepareConversation: createRequestChannel<
    [conversationId: string, gitUpdatedAt?: string | null],
    { success: boolean }
  >('sidecar:prepare-conversation', 2),
  updatePermissionMode: createRequestChannel<
    [
      payload: {
        /**
         * Both fields travel in one object, which is why the channel declares a single argument.
         */
        conversationId: string;
        permissionMode: PermissionMode;
      },
    ],
    IpcResult
  >('sidecar:update-permission-mode', 1),
  cancelConversation: createRequestChannel<
    [conversationId: string, targetCommandId: string],
    IpcResult
  >('sidecar:cancel-conversation', 2),
  onEvent: createEventChannel<ServiceRecord>('sidecar:event'),
};

/**
 * Task events share one channel and are told apart by the $case of their event. Subscribing to a
 * task's output and unsubscribing take the same pair of ids, so a subscriber has to keep both. In
 * the answer to respondToPermission, settled may be absent, which callers have to handle as well
 * as true and false.
 */
export const backendChannels = {
  getTools: createRequestChannel<[], IpcResult & { tools: ServiceRecord[] }>(
    'backend:get-tools',
    0,
  ),
  getStatus: createRequestChannel<[], BackendStatus>('backend:status', 0),
  onError: createEventChannel<{ message: string }>('backend:error'),
  getPermissionSnapshot: createRequestChannel<[], PermissionSnapshot>(
    'backend:get-permission-snapshot',
    0,
  ),
  onPermissionSnapshot: createEventChannel<PermissionSnapshot>('backend:permission-snapshot'),
  respondToPermission: createRequestChannel<
    [requestId: string, conversationId: string | null | undefined, decision: PermissionDecision],
    IpcResult<{ settled?: boolean }>
  >('backend:respond-permission', 3),
  registerToolCallOwner: createRequestChannel<
    [toolCallId: string, conversationId: string],
    IpcResult
  >('backend:register-tool-call-owner', 2),
  onTaskEvent: createEventChannel<TaskEvent>('backend:task-event'),
  subscribeTaskOutput: createRequestChannel<[taskId: string, conversationId: string], IpcResult>(
    'backend:subscribe-task-output',
    2,
  ),
  unsubscribeTaskOutput: createRequestChannel<[taskId: string, conversationId: string], IpcResult>(
    'backend:unsubscribe-task-output',
    2,
  ),
  listBackgroundTasks: createRequestChannel<
    [projectPath: string, conversationId: string],
    IpcResult & { tasks: BackgroundTaskSummary[] }
  >('backend:list-background-tasks', 2),
  stopBackgroundTask: createRequestChannel<
    [projectPath: string, taskId: string, conversationId: string],
    IpcResult
  >('backend:stop-background-task', 3),
  onDisconnect: createEventChannelWithoutArguments('backend:disconnect'),
  onReconnecting: createEventChannel<{ attempt: number }>('backend:reconnecting'),
  onReconnected: createEventChannelWithoutArguments('backend:reconnected'),
  onRuntimeAvailability: createEventChannel<BackendStatus>('backend:runtime-availability'),
  onReady: createEventChannelWithoutArguments('backend:ready'),
};
