/*
 * Wraps the generated gRPC client for the runtime's Unix socket in typed methods for the desktop.
 * The client is opened and closed by protected methods, and each call goes through `invoke`, which
 * sets the deadline, makes the unary call and converts a gRPC error. Project paths take a detour
 * through ProjectPathRegistration, which calls back into `invoke` with one list at a time. Without
 * an open client, calls are rejected and not queued.
 */
import { EventEmitter } from 'node:events';
import {
  type CallOptions,
  type ClientUnaryCall,
  credentials,
  Metadata,
  type ServiceError,
} from '@grpc/grpc-js';
import type { ToolRequest, ToolResult } from '../proto/generated/vostrel/agent';
import {
  type BackgroundTaskSummary,
  type ConfigureRuntimeRequest,
  type GenerateCommitDraftRequest,
  type GeneratePullRequestDraftRequest,
  type GeneratePullRequestDraftResponse,
  LocalRuntimeServiceClient,
  type RepositoryRuntimeProofResponse,
  type SubmitPromptRequest,
  type SubmitPromptResponse,
  type TaskPullRequestObservation,
  type TaskPullRequestObservationRequest,
  type UpdateRuntimeCredentialsRequest,
  type ValidateProviderCredentialResponse,
} from '../proto/generated/vostrel/local_runtime';
import { withCallSecret } from './call-secret';
import { ProjectPathRegistration } from './project-path-registration';
import { type CallErrorOptions, SidecarCommandError, toSidecarError } from './sidecar-errors';
import { runtimeStatus, type SidecarRuntimeStatus } from './sidecar-runtime-status';

const SIDECAR_VALIDATE_PROVIDER_CREDENTIAL_TIMEOUT_MS = 10_000;
const SIDECAR_DRAFT_GENERATION_TIMEOUT_MS = 60_000;
/**
 * A minimum, unlike the two fixed timeouts above: a longer command timeout wins. The same holds
 * for cancelling.
 */
const SUBMIT_PROMPT_TIMEOUT_MS = 100_000;
const CANCEL_CONVERSATION_TIMEOUT_MS = 45_000;
/** The largest message in either direction. The runtime has the same limit. */
const MAX_MESSAGE_BYTES = 64 * 1024 * 1024;

type Client = LocalRuntimeServiceClient;
type Callback<Answer> = (error: ServiceError | null, answer: Answer) => void;

/** The request and response types of a client method, inferred from the overload that has all parameters. */
type Call<Name extends keyof Client> = Client[Name] extends (
  request: infer Request,
  metadata: Metadata,
  options: Partial<CallOptions>,
  callback: Callback<infer Answer>,
) => ClientUnaryCall
  ? { request: Request; answer: Answer }
  : never;

/**
 * `timeoutMs` sets the deadline. The inherited fields are used only to build the error if the call
 * fails.
 */
export interface InvokeOptions extends CallErrorOptions {
  timeoutMs?: number;
}

/**
 * Sends calls from the desktop to the agent runtime. Each call has a deadline, and its errors have messages for users.
 */
export class SidecarCalls<
  Events extends Record<keyof Events, unknown[]>,
> extends EventEmitter<Events> {
  protected client: Client | null = null;
  protected readonly projectPaths: ProjectPathRegistration;

  constructor(
    private readonly socketPath: string,
    protected readonly commandTimeoutMs: number,
    isReady: () => boolean,
  ) {
    super();
    // Neither function is called during construction, so `isReady` may read fields that a subclass
    // sets later.
    this.projectPaths = new ProjectPathRegistration({
      // The client object identifies the connection. After a new client has been opened, a list
      // that was sent over the old one is rejected, even if the runtime is ready again. While
      // `isReady` returns false there is no connection, and `register` fails before it sends.
      connection: () => (isReady() ? this.client : null),
      send: async (snapshot) => (await this.invoke('replaceProjectPaths', snapshot)).generation,
    });
  }

  /**
   * The secret is fixed for the life of the client, so a runtime with another secret needs a new
   * client. An earlier client isn't closed here, so call `closeClient` first.
   */
  protected openClient(callSecret: string): void {
    this.client = new LocalRuntimeServiceClient(
      `unix:${this.socketPath}`,
      credentials.createInsecure(),
      {
        // Retries at short intervals, so that the client connects soon after the runtime starts listening.
        'grpc.initial_reconnect_backoff_ms': 50,
        'grpc.max_reconnect_backoff_ms': 250,
        'grpc.max_receive_message_length': MAX_MESSAGE_BYTES,
        'grpc.max_send_message_length': MAX_MESSAGE_BYTES,
        interceptors: [withCallSecret(callSecret)],
      },
    );
  }

  /**
   * Does nothing if no client is open, so it can be called repeatedly. It doesn't notify
   * `projectPaths`, whose waiting calls fail through `reset` or `stop`.
   */
  protected closeClient(): void {
    this.client?.close();
    this.client = null;
  }

  /**
   * Derives the types of request and answer from the method name, so a request of the wrong shape
   * is a compile error. Doesn't repeat a failed call itself.
   */
  protected invoke<Name extends keyof Client & string>(
    name: Name,
    request: Call<Name>['request'],
    { timeoutMs, ...facts }: InvokeOptions = {},
  ): Promise<Call<Name>['answer']> {
    const { client } = this;
    if (!client) {
      return Promise.reject(new SidecarCommandError('Sidecar runtime is not connected'));
    }
    // TypeScript can't choose an overload while `Name` is generic, so the cast names the one with
    // metadata, options and callback.
    const method = client[name] as (
      request: unknown,
      metadata: Metadata,
      options: Partial<CallOptions>,
      callback: Callback<Call<Name>['answer']>,
    ) => ClientUnaryCall;
    // gRPC takes a point in time here, not a duration: with a timeout of 10_000, the call ends ten
    // seconds from now at the latest. Because of `||`, a timeout of 0 also falls back to the
    // command timeout instead of expiring at once.
    const deadline = Date.now() + (timeoutMs || this.commandTimeoutMs);
    return new Promise((resolve, reject) => {
      // `method` was read from the client into a variable, so `call` has to supply `this` again.
      method.call(client, request, new Metadata(), { deadline }, (error, response) =>
        error ? reject(toSidecarError(error, facts)) : resolve(response),
      );
    });
  }

  async getOperationalStatus(timeoutMs?: number): Promise<SidecarRuntimeStatus> {
    return runtimeStatus(await this.invoke('getRuntimeStatus', {}, { timeoutMs }));
  }

  async describeTools(): Promise<Record<string, unknown>[]> {
    return (await this.invoke('describeTools', {})).tools;
  }

  executeToolRequest(request: ToolRequest): Promise<ToolResult> {
    return this.invoke('executeTool', request);
  }

  async configureRuntime(request: ConfigureRuntimeRequest): Promise<void> {
    await this.invoke('configureRuntime', request);
  }

  async updateRuntimeCredentials(request: UpdateRuntimeCredentialsRequest): Promise<void> {
    await this.invoke('updateRuntimeCredentials', request);
  }

  validateProviderCredential(
    provider: string,
    apiKey: string,
  ): Promise<ValidateProviderCredentialResponse> {
    return this.invoke(
      'validateProviderCredential',
      { provider, apiKey },
      {
        timeoutMs: SIDECAR_VALIDATE_PROVIDER_CREDENTIAL_TIMEOUT_MS,
        timeoutMessage: 'Provider validation did not finish in time. Try again.',
      },
    );
  }

  /**
   * Uses 60 seconds even if the command timeout is longer.
   */
  async generateCommitDraft(request: GenerateCommitDraftRequest): Promise<{ message: string }> {
    const timeoutMs = SIDECAR_DRAFT_GENERATION_TIMEOUT_MS;
    return this.invoke('generateCommitDraft', request, { timeoutMs });
  }

  generatePullRequestDraft(
    request: GeneratePullRequestDraftRequest,
  ): Promise<GeneratePullRequestDraftResponse> {
    const timeoutMs = SIDECAR_DRAFT_GENERATION_TIMEOUT_MS;
    return this.invoke('generatePullRequestDraft', request, { timeoutMs });
  }

  async retryBackendSession(): Promise<SidecarRuntimeStatus> {
    return runtimeStatus(await this.invoke('retryBackendSession', {}));
  }

  /**
   * Returns a proof of the runtime's identity for the cloud service. It is secret: never store it or send it to the
   * window.
   */
  getRepositoryRuntimeProof(): Promise<RepositoryRuntimeProofResponse> {
    return this.invoke('getRepositoryRuntimeProof', {});
  }

  async prepareCloudHandoff(originRuntimeId: string): Promise<number> {
    return (await this.invoke('prepareCloudHandoff', { originRuntimeId })).providerCount;
  }

  submitPrompt(request: SubmitPromptRequest): Promise<SubmitPromptResponse> {
    // With a command timeout of 30_000 the limit is 100_000, and with 120_000 it is 120_000.
    return this.invoke('submitPrompt', request, {
      timeoutMs: Math.max(this.commandTimeoutMs, SUBMIT_PROMPT_TIMEOUT_MS),
      submission: true,
    });
  }

  async updateConversationPermissionMode(
    conversationId: string,
    permissionMode: string,
  ): Promise<void> {
    await this.invoke('updateConversationPermissionMode', { conversationId, permissionMode });
  }

  async prepareConversation(conversationId: string): Promise<void> {
    await this.invoke('prepareConversation', { conversationId });
  }

  /**
   * Sends an empty `targetCommandId` if the caller names no command. After a timeout it's unknown
   * whether the runtime has cancelled, because the deadline ends only the waiting. That is why the
   * message asks the user to refresh.
   */
  async cancelConversation(conversationId: string, targetCommandId = ''): Promise<void> {
    await this.invoke(
      'cancelConversation',
      { conversationId, targetCommandId },
      {
        timeoutMs: Math.max(this.commandTimeoutMs, CANCEL_CONVERSATION_TIMEOUT_MS),
        timeoutMessage: 'Cancellation timed out. Refresh the conversation to check its state.',
      },
    );
  }

  async subscribeTaskOutput(taskId: string, conversationId: string): Promise<boolean> {
    return (await this.invoke('subscribeTaskOutput', { taskId, conversationId })).subscribed;
  }

  async unsubscribeTaskOutput(taskId: string, conversationId: string): Promise<boolean> {
    return (await this.invoke('unsubscribeTaskOutput', { taskId, conversationId })).subscribed;
  }

  async listBackgroundTasks(
    projectPath: string,
    conversationId: string,
  ): Promise<BackgroundTaskSummary[]> {
    return (await this.invoke('listBackgroundTasks', { projectPath, conversationId })).tasks;
  }

  async stopBackgroundTask(
    projectPath: string,
    taskId: string,
    conversationId: string,
  ): Promise<boolean> {
    const request = { projectPath, taskId, conversationId };
    return (await this.invoke('stopBackgroundTask', request)).stopped;
  }

  async observeTaskPullRequests(
    requests: TaskPullRequestObservationRequest[],
  ): Promise<TaskPullRequestObservation[]> {
    return (await this.invoke('observeTaskPullRequests', { requests })).observations;
  }

  /**
   * Resolves after the runtime has answered the call, so a caller that has reserved the prompt in
   * a PermissionBroker can commit then, and release the reservation if this rejects.
   */
  async respondToPermission(
    requestId: string,
    response: { allowed: boolean; reason: string; choiceId: string },
  ): Promise<void> {
    const { allowed, reason, choiceId } = response;
    await this.invoke('respondPermission', { requestId, allowed, reason, choiceId });
  }

  /**
   * `error` is always empty, so a failure of the tool has to be expressed in `toolResult`.
   */
  async completeDesktopTool(requestId: string, toolResult: ToolResult): Promise<void> {
    await this.invoke('completeDesktopTool', { requestId, toolResult, error: '' });
  }

  /**
   * An arrow function, so it can be passed as a callback without losing `this`. It may take longer
   * than one call, because a list waits until the one before it has been answered.
   */
  replaceProjectPaths = (paths: Iterable<string>): Promise<void> =>
    this.projectPaths.replace(paths);

  registerProjectPath = (path: string): Promise<void> => this.projectPaths.register(path);
}
