import type { handleUnaryCall, ServerUnaryCall } from '@grpc/grpc-js';
import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  BackendSessionPhase,
  type ConfigureRuntimeRequest,
  type LocalRuntimeServiceServer,
  RuntimeLifecycleStatus,
  type RuntimeStatusResponse,
  type UpdateRuntimeCredentialsRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { AgentRuntime } from './agent-runtime';
import { CloudRefusal } from './cloud/cloud-requests';
import type { SessionPhase } from './cloud/cloud-session';
import type { Strike } from './faults';
import { draftCommitMessage, draftPullRequest } from './models/drafts';
import { validateProviderKey } from './models/provider-key';
import { observePullRequest } from './pull-request-state';
import { isServiceError, RuntimeFailure, serviceErrorOf } from './runtime-failure';
import { previewWireframe } from './tools/wireframe-tools';
import { readPermissionMode } from './turns/permission-rules';

const READY = RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_READY;
const STOPPING = RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_STOPPING;

const PHASES: Record<SessionPhase, BackendSessionPhase> = {
  unconfigured: BackendSessionPhase.BACKEND_SESSION_PHASE_UNCONFIGURED,
  connecting: BackendSessionPhase.BACKEND_SESSION_PHASE_CONNECTING,
  registering: BackendSessionPhase.BACKEND_SESSION_PHASE_REGISTERING,
  ready: BackendSessionPhase.BACKEND_SESSION_PHASE_READY,
  reconnecting: BackendSessionPhase.BACKEND_SESSION_PHASE_RECONNECTING,
  auth_required: BackendSessionPhase.BACKEND_SESSION_PHASE_AUTH_REQUIRED,
  unavailable: BackendSessionPhase.BACKEND_SESSION_PHASE_UNAVAILABLE,
  stopping: BackendSessionPhase.BACKEND_SESSION_PHASE_STOPPING,
};

export interface RuntimeServiceOptions {
  runtime: AgentRuntime;
  socketPath: string;
  strike: Strike;
  /** The process was asked to end. */
  onShutdown(): void;
}

/** What the desktop can ask of this process. */
export function createRuntimeService(options: RuntimeServiceOptions): LocalRuntimeServiceServer {
  const { runtime, socketPath, strike, onShutdown } = options;
  const { credentials, desktopTools, permissions, session, tasks, turns } = runtime;

  function unary<Request, Answer>(
    method: string,
    work: (request: Request) => Answer | Promise<Answer>,
  ): handleUnaryCall<Request, Answer> {
    return async (call: ServerUnaryCall<Request, Answer>, callback) => {
      try {
        callback(null, await strike(method, async () => work(call.request)));
      } catch (error) {
        const expected = error instanceof RuntimeFailure || isServiceError(error);
        if (!expected) runtime.log(`${method} failed: ${(error as Error)?.stack}`);
        callback(isServiceError(error) ? error : serviceErrorOf(error));
      }
    };
  }

  const status = (): RuntimeStatusResponse => {
    const { phase, runtimeId, generation, reasonCode, ...state } = session.state;
    return {
      status: phase === 'stopping' ? STOPPING : READY,
      pid: process.pid,
      socketPath,
      runtimeId,
      runtimeGeneration: generation,
      backendSessionPhase: PHASES[phase],
      reasonCode,
      credentialVersion: credentials.current.version,
      ...state,
    };
  };

  const deliver = (request: ConfigureRuntimeRequest | UpdateRuntimeCredentialsRequest) => {
    // An answer that was overtaken by a newer delivery must not bring old keys back.
    if (request.credentialVersion < credentials.current.version) return;
    credentials.deliver({
      accessToken: request.accessToken,
      accountId: request.accountId,
      providerKeys: request.providerSecrets,
      machineState: request.machineState ?? {},
      version: request.credentialVersion,
    });
  };

  const requireConfiguration = () => {
    if (!runtime.originRuntimeId) {
      throw new RuntimeFailure('failed_precondition', 'sidecar_not_configured');
    }
  };

  async function executeTool(request: ToolRequest): Promise<ToolResult> {
    const { toolCallId, params } = request;
    if (params?.$case === 'wireframePreview') {
      const { wireframePreview } = params;
      const folder = await runtime.paths.find(wireframePreview.projectPath);
      return {
        toolCallId,
        outcome: {
          $case: 'wireframePreview',
          wireframePreview: await previewWireframe(wireframePreview, folder),
        },
      };
    }
    const failure = {
      code: 'unsupported_tool',
      message: 'The runtime runs this tool only for its agents.',
      recoverable: false,
    };
    return { toolCallId, outcome: { $case: 'failure', failure } };
  }

  async function cancelConversation(conversationId: string, targetCommandId: string) {
    const stopped = turns.cancel(conversationId, targetCommandId);
    const target = targetCommandId || stopped?.commandId;
    if (!target) return { cancelledToolCalls: 0 };
    const cancellation = runtime.requests.json({
      method: 'POST',
      path: `/agents/conversation-actors/${encodeURIComponent(conversationId)}/commands`,
      body: {
        command: {
          command_id: `cancel:${crypto.randomUUID()}`,
          conversation_id: conversationId,
          kind: 'cancel',
          author_id: credentials.current.accountId,
          content: '',
          created_at: new Date().toISOString(),
          target_command_id: target,
          metadata: {},
        },
      },
    });
    await cancellation.catch((error: unknown) => {
      // What ran here has stopped, and its report says so when the service is back.
      if (stopped) return;
      if (error instanceof CloudRefusal) {
        throw new RuntimeFailure('failed_precondition', 'sidecar_backend_request_rejected');
      }
      throw new RuntimeFailure('unavailable', 'sidecar_backend_unavailable', 'transient_retryable');
    });
    return { cancelledToolCalls: stopped?.calls ?? 0 };
  }

  const watchEvents: LocalRuntimeServiceServer['watchEvents'] = (call) => {
    const stop = runtime.events.watch((event) => call.write({ event }));
    call.on('cancelled', () => {
      stop();
      call.end();
    });
    call.on('error', stop);
  };

  return {
    getRuntimeStatus: unary('GetRuntimeStatus', status),
    getRepositoryRuntimeProof: unary('GetRepositoryRuntimeProof', () => ({
      proof: session.ready ? runtime.proof.value : '',
      runtimeId: session.state.runtimeId,
      runtimeGeneration: session.state.generation,
      processEpoch: runtime.proof.processEpoch,
      expiresAt: runtime.proof.expiresAt(),
      repositoryClientAvailable: false,
    })),
    describeTools: unary('DescribeTools', () => ({
      tools: runtime.folderTools.map(({ name, description, inputSchema }) => ({
        name,
        description,
        owner: 'runtime',
        input_schema: inputSchema,
      })),
    })),
    executeTool: unary('ExecuteTool', executeTool),
    configureRuntime: unary('ConfigureRuntime', (request: ConfigureRuntimeRequest) => {
      deliver(request);
      desktopTools.replace(request.additionalTools);
      runtime.configure(request.apiBaseUrl, request.originRuntimeId);
      return { status: READY };
    }),
    updateRuntimeCredentials: unary(
      'UpdateRuntimeCredentials',
      (request: UpdateRuntimeCredentialsRequest) => {
        deliver(request);
        session.credentialsChanged();
        return { status: READY };
      },
    ),
    validateProviderCredential: unary('ValidateProviderCredential', ({ provider, apiKey }) =>
      validateProviderKey(provider, apiKey),
    ),
    generateCommitDraft: unary('GenerateCommitDraft', async (request) => ({
      message: await draftCommitMessage(request, runtime),
    })),
    generatePullRequestDraft: unary('GeneratePullRequestDraft', (request) =>
      draftPullRequest(request, runtime),
    ),
    retryBackendSession: unary('RetryBackendSession', () => {
      session.retryNow();
      return status();
    }),
    prepareCloudHandoff: unary('PrepareCloudHandoff', () => ({
      providerCount: Object.values(credentials.current.providerKeys).filter(Boolean).length,
    })),
    warmupModel: unary('WarmupModel', () => ({ success: true, errorCode: '', message: '' })),
    warmupCodingExecutor: unary('WarmupCodingExecutor', () => ({
      success: false,
      errorCode: 'unsupported_executor',
      message: 'This runtime has no coding executors of its own.',
    })),
    replaceProjectPaths: unary('ReplaceProjectPaths', ({ projectPaths, generation }) => {
      runtime.paths.replace(projectPaths);
      return { generation, pathCount: projectPaths.length };
    }),
    updateConversationPermissionMode: unary(
      'UpdateConversationPermissionMode',
      ({ conversationId, permissionMode }) => {
        const mode = readPermissionMode(permissionMode);
        if (!mode) throw new RuntimeFailure('invalid_argument', 'sidecar_invalid_request');
        permissions.setMode(conversationId, mode);
        return {};
      },
    ),
    submitPrompt: unary('SubmitPrompt', async (request) => {
      requireConfiguration();
      return await runtime.submission.submit(request);
    }),
    cancelConversation: unary('CancelConversation', async (request) => {
      requireConfiguration();
      return await cancelConversation(request.conversationId, request.targetCommandId);
    }),
    // Nothing is prepared ahead: a turn reads what it needs in a few milliseconds.
    prepareConversation: unary('PrepareConversation', () => ({})),
    respondPermission: unary('RespondPermission', (request) => {
      const { requestId, allowed, reason, choiceId } = request;
      permissions.respond(requestId, allowed, reason, choiceId);
      return {};
    }),
    completeDesktopTool: unary('CompleteDesktopTool', ({ requestId, toolResult }) => {
      desktopTools.complete(requestId, toolResult);
      return {};
    }),
    subscribeTaskOutput: unary('SubscribeTaskOutput', ({ taskId, conversationId }) => {
      const task = tasks.find(taskId, conversationId);
      if (task?.status === 'running') task.subscriptions++;
      return { subscribed: task !== undefined };
    }),
    unsubscribeTaskOutput: unary('UnsubscribeTaskOutput', ({ taskId, conversationId }) => {
      const task = tasks.find(taskId, conversationId);
      if (task && task.subscriptions > 0) task.subscriptions--;
      return { subscribed: task !== undefined };
    }),
    listBackgroundTasks: unary('ListBackgroundTasks', ({ conversationId }) => ({
      tasks: tasks.list(conversationId).map((task) => task.summary()),
    })),
    stopBackgroundTask: unary('StopBackgroundTask', async ({ taskId, conversationId }) => {
      const task = tasks.find(taskId, conversationId);
      await task?.stop();
      return { stopped: task !== undefined };
    }),
    observeTaskPullRequests: unary('ObserveTaskPullRequests', async ({ requests }) => ({
      observations: await Promise.all(requests.map(observePullRequest)),
    })),
    watchEvents,
    shutdown: unary('Shutdown', () => {
      setImmediate(onShutdown);
      return { status: STOPPING };
    }),
  };
}
