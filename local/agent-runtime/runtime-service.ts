/*
 * Connects the gRPC methods of this process to the parts of the agent runtime. Unary methods go
 * through one factory, which receives the fault injector and the log, while the event stream is
 * handled directly. Most handlers only translate between a request and a call on shared runtime
 * objects, such as the credentials, the session or the permissions. Configuration has to come
 * first, because submitting a prompt or cancelling a conversation fails until the runtime has an
 * origin ID.
 */
import type { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  type ConfigureRuntimeRequest,
  type LocalRuntimeServiceServer,
  RuntimeLifecycleStatus,
  type UpdateRuntimeCredentialsRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { AgentRuntime } from './agent-runtime';
import type { FaultInjector } from './faults';
import { draftCommitMessage, generatePullRequestText } from './models/drafts';
import { validateProviderKey } from './models/provider-key';
import { readGitHubPullRequestState } from './pull-request-state';
import { RuntimeFailure } from './runtime-failure';
import { runtimeStatus } from './runtime-status';
import { runToolRequestedByDesktop } from './tools/execute-tool';
import { createBackgroundTaskMethods } from './tools/task-calls';
import { cancelConversation } from './turns/cancel-conversation';
import { readPermissionMode } from './turns/permission-rules';
import { createGrpcMethodFactory } from './unary-calls';

const READY = RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_READY;
const STOPPING = RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_STOPPING;

interface RuntimeServiceOptions {
  runtime: AgentRuntime;
  socketPath: string;
  injectFault: FaultInjector;
  /** Called when the desktop asks this process to end. */
  onShutdown(): void;
}

/** Creates the methods that the desktop can call in this process. */
export function createRuntimeService(options: RuntimeServiceOptions): LocalRuntimeServiceServer {
  const { runtime, socketPath, injectFault, onShutdown } = options;
  // These objects are read once and shared by the handlers below, so the runtime must keep the
  // same instances. Values that change, such as `originRuntimeId`, are read from `runtime` in each
  // call.
  const { credentials, desktopTools, permissions, session, tasks } = runtime;

  const createMethod = createGrpcMethodFactory(injectFault, (message) => runtime.log(message));
  // Computes the status anew for each call, so a retry of the session can return the state that
  // follows it.
  const status = () => runtimeStatus(runtime, socketPath);

  const deliver = (request: ConfigureRuntimeRequest | UpdateRuntimeCredentialsRequest) => {
    // Ignores credentials that are older than the current ones, which can happen if requests
    // overtake each other. With version 5 in place, version 4 is dropped, but another delivery of
    // version 5 is applied.
    if (request.credentialVersion < credentials.current.version) return;
    credentials.update({
      accessToken: request.accessToken,
      accountId: request.accountId,
      providerKeys: request.providerSecrets,
      machineState: request.machineState ?? {},
      version: request.credentialVersion,
    });
  };

  // Throws before a handler has started any work. The error has the default class
  // `terminal_actionable`, so it is reported as not retryable.
  const requireConfiguration = () => {
    if (!runtime.originRuntimeId) {
      throw new RuntimeFailure('failed_precondition', 'sidecar_not_configured');
    }
  };

  // This call streams for as long as the client listens, so it subscribes to the runtime's events
  // instead of returning one answer.
  const watchEvents: LocalRuntimeServiceServer['watchEvents'] = (call) => {
    const stop = runtime.events.watch((event) => call.write({ event }));
    // Cancelling must also remove the subscription, or later events would still be written to a
    // call that has ended.
    call.on('cancelled', () => {
      stop();
      call.end();
    });
    call.on('error', stop);
  };

  return {
    getRuntimeStatus: createMethod('GetRuntimeStatus', status),
    getRepositoryRuntimeProof: createMethod('GetRepositoryRuntimeProof', () => ({
      proof: session.ready ? runtime.proof.value : '',
      runtimeId: session.state.runtimeId,
      runtimeGeneration: session.state.generation,
      processEpoch: runtime.proof.processEpoch,
      expiresAt: runtime.proof.expiresAt(),
      repositoryClientAvailable: true,
    })),
    describeTools: createMethod('DescribeTools', () => ({
      tools: runtime.folderTools.map(({ name, description, inputSchema }) => ({
        name,
        description,
        owner: 'runtime',
        input_schema: inputSchema,
      })),
    })),
    executeTool: createMethod('ExecuteTool', (request: ToolRequest) =>
      runToolRequestedByDesktop(request, runtime.paths),
    ),
    configureRuntime: createMethod('ConfigureRuntime', (request: ConfigureRuntimeRequest) => {
      // Credentials and desktop tools are stored before `configure` runs, so whatever it starts
      // can already use them. Tools are replaced even if the credentials were too old to be
      // stored.
      deliver(request);
      desktopTools.replace(request.additionalTools);
      runtime.configure(request.apiBaseUrl, request.originRuntimeId);
      return { status: READY };
    }),
    updateRuntimeCredentials: createMethod(
      'UpdateRuntimeCredentials',
      (request: UpdateRuntimeCredentialsRequest) => {
        deliver(request);
        // Runs even if `deliver` has ignored an older version. The session then continues with the
        // credentials that were already there.
        session.applyNewCredentials();
        return { status: READY };
      },
    ),
    validateProviderCredential: createMethod('ValidateProviderCredential', ({ provider, apiKey }) =>
      validateProviderKey(provider, apiKey),
    ),
    generateCommitDraft: createMethod('GenerateCommitDraft', async (request) => ({
      message: await draftCommitMessage(request, runtime),
    })),
    generatePullRequestDraft: createMethod('GeneratePullRequestDraft', (request) =>
      generatePullRequestText(request, runtime),
    ),
    retryBackendSession: createMethod('RetryBackendSession', () => {
      // Returns the status right after triggering the retry, without waiting for a connection.
      session.retryNow();
      return status();
    }),
    prepareCloudHandoff: createMethod('PrepareCloudHandoff', () => ({
      providerCount: Object.values(credentials.current.providerKeys).filter(Boolean).length,
    })),
    warmupModel: createMethod('WarmupModel', () => ({ success: true, errorCode: '', message: '' })),
    warmupCodingExecutor: createMethod('WarmupCodingExecutor', () => ({
      success: false,
      errorCode: 'unsupported_executor',
      message: 'Vostrel can run only its own coding agent.',
    })),
    replaceProjectPaths: createMethod('ReplaceProjectPaths', ({ projectPaths, generation }) => {
      runtime.paths.replace(projectPaths);
      // The generation is returned unchanged, so the caller can match the reply to the list of
      // paths it has sent.
      return { generation, pathCount: projectPaths.length };
    }),
    updateConversationPermissionMode: createMethod(
      'UpdateConversationPermissionMode',
      ({ conversationId, permissionMode }) => {
        const mode = readPermissionMode(permissionMode);
        // An unknown mode is rejected before anything is stored, so the conversation keeps its
        // current mode.
        if (!mode) throw new RuntimeFailure('invalid_argument', 'sidecar_invalid_request');
        permissions.chooseMode(conversationId, mode);
        return {};
      },
    ),
    submitPrompt: createMethod('SubmitPrompt', async (request) => {
      // Because the handler is async, this exception becomes a rejected promise, and the
      // submission isn't reached.
      requireConfiguration();
      return await runtime.submission.submit(request);
    }),
    cancelConversation: createMethod('CancelConversation', async (request) => {
      requireConfiguration();
      return await cancelConversation(runtime, request.conversationId, request.targetCommandId);
    }),
    // There is nothing to prepare, because a turn reads what it needs in a few milliseconds.
    prepareConversation: createMethod('PrepareConversation', () => ({})),
    respondPermission: createMethod('RespondPermission', (request) => {
      const { requestId, allowed, reason, choiceId } = request;
      // While the app shuts down, the answer isn't passed on to the permission request. Instead,
      // the runtime stops accepting new turns.
      if (reason === 'app_shutdown') runtime.turns.preventNewTurns();
      else permissions.respond(requestId, allowed, reason, choiceId);
      return {};
    }),
    completeDesktopTool: createMethod('CompleteDesktopTool', ({ requestId, toolResult }) => {
      desktopTools.complete(requestId, toolResult);
      return {};
    }),
    ...createBackgroundTaskMethods(createMethod, tasks),
    observeTaskPullRequests: createMethod('ObserveTaskPullRequests', async ({ requests }) => ({
      observations: await Promise.all(requests.map(readGitHubPullRequestState)),
    })),
    watchEvents,
    shutdown: createMethod('Shutdown', () => {
      // Postponed to a later step of the event loop, so that this handler can return its reply
      // before the process begins to end.
      setImmediate(onShutdown);
      return { status: STOPPING };
    }),
  };
}
