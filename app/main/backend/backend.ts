import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { isSidecarDesktopToolRequest } from 'vostrel-sidecar-runtime/proto/desktop-tool-request';
import {
  DesktopToolBridge,
  type LocalToolExecutor,
} from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';
import {
  SidecarClient,
  type SidecarClientConfig,
  type SidecarEvent,
} from 'vostrel-sidecar-runtime/services/sidecar-client';
import {
  createSidecarReadinessError,
  SIDECAR_AUTH_REQUIRED_CODE,
} from 'vostrel-sidecar-runtime/services/sidecar-readiness';
import type {
  SidecarExit,
  SidecarLogChunk,
} from 'vostrel-sidecar-runtime/services/sidecar-supervisor';
import { isRecord } from '../../../base/common/is-record';
import { getErrorMessage } from '../../../base/common/message-of';
import type { TaskEvent } from '../../shared/background-task';
import type { PermissionDecision, PermissionPrompt } from '../../shared/permission-prompt';
import type { PromptSubmissionReceipt } from '../../shared/prompt-submission';
import type { SessionStorage } from '../session/session-storage';
import { CredentialManager, type CredentialManagerOptions } from './credentials/credential-manager';
import {
  createEmptyProviderCredentials,
  emptyMachineCredentialState,
  type LocalProviderCredentialSnapshot,
  type MachineCredentialState,
} from './credentials/credential-records';
import {
  type CloudCredentials,
  RuntimeCredentialSynchronizer,
} from './credentials/runtime-credential-synchronizer';
import type { DesktopToolDefinition } from './desktop-tools';
import { HostActionLink, type HostActionLinkOptions } from './host-actions/host-action-link';
import { findMissingRequirement } from './missing-requirement';
import {
  normalizeSidecarPermissionPrompt,
  SIDECAR_CORRELATION_PREFIX,
} from './normalize-permission-prompt';
import type { PreparedPromptSubmission } from './prompts/host-command-service';
import { createSubmitPromptRequest } from './prompts/submit-prompt-request';
import {
  CREDENTIAL_REFRESH_PENDING,
  deriveRuntimeAvailability,
  type RuntimeAvailability,
  type RuntimeSessionIdentity,
} from './runtime-availability';
import { RuntimeProcessState } from './runtime-process-state';

export interface BackendConfig {
  mode: string;
  apiBaseUrl: string;
  cloud: CloudCredentials;
  sidecar: SidecarClientConfig;
  sessionStorage: SessionStorage;
  /**
   * Provides the user's saved API keys, and the sign-ins to Claude Code and Codex that were found on this computer. If
   * this is missing, the agent runtime gets only the access token for the cloud service.
   */
  credentials?: {
    detectMachineCredentials: (force: boolean) => Promise<MachineCredentialState>;
    getLocalProviderCredentialSnapshot: () => Promise<LocalProviderCredentialSnapshot>;
    writeMachineCacheState?: CredentialManagerOptions['writeMachineCacheState'];
  };
  /** Returns all folders that agents may work in. Rejects if they can't be read at the moment. */
  initialProjectPathsProvider?: () => Promise<Iterable<string>>;
  additionalToolDefinitions?: () => Promise<DesktopToolDefinition[]>;
  localToolExecutor?: LocalToolExecutor;
  /** Runs host actions: operations on this computer that are requested through the cloud service. */
  hostActions?: Pick<HostActionLinkOptions, 'requestCredential' | 'admit' | 'execute'>;
  isProjectRootRegistered?: (path: string) => boolean;
}

export interface BackendEvents {
  ready: [];
  error: [Error];
  sidecarReadiness: [RuntimeAvailability];
  hostActionAvailability: [];
  reconnecting: [attempt: number];
  reconnected: [];
  disconnect: [];
  permissionRequest: [PermissionPrompt];
  taskEvent: [TaskEvent];
  sidecarEvent: [SidecarEvent];
  sidecarLog: [SidecarLogChunk];
  sidecarLogEnd: [];
}

const isTaskEvent = (event: unknown): event is TaskEvent =>
  isRecord(event) && isRecord(event.event);

const isCancellation = ({ requestId, toolCallId, reason }: SidecarEvent) =>
  typeof requestId === 'string' &&
  typeof toolCallId === 'string' &&
  (reason === 'cancelled' || reason === 'timeout');

/**
 * The main process's connection to the agent runtime, for one signed-in account. It starts and configures the
 * runtime, tracks its status, and forwards requests to it.
 */
export class Backend extends EventEmitter<BackendEvents> {
  private client: SidecarClient | null = null;
  private sessionStorage: SessionStorage | null = null;
  private readonly credentialManager: CredentialManager;
  private readonly credentialSynchronizer: RuntimeCredentialSynchronizer;
  private readonly desktopToolBridge: DesktopToolBridge;
  private readonly hostActions: HostActionLink;
  private initialized = false;
  private shuttingDown = false;
  private readonly runtime: RuntimeProcessState;

  constructor(private readonly config: BackendConfig) {
    super();
    const { cloud, credentials } = config;
    const detectMachineCredentials =
      credentials?.detectMachineCredentials ?? (async () => emptyMachineCredentialState());
    const getLocalProviderCredentialSnapshot =
      credentials?.getLocalProviderCredentialSnapshot ??
      (async () => createEmptyProviderCredentials());
    this.credentialManager = new CredentialManager({
      getAccessToken: () => cloud.credentialProvider().accessToken,
      detectMachineCredentials,
      getLocalProviderCredentialSnapshot,
      writeMachineCacheState: credentials?.writeMachineCacheState,
    });
    this.credentialSynchronizer = new RuntimeCredentialSynchronizer({
      cloud,
      getSidecarClient: this.getSidecarClient,
      getFallbackAccountId: () => this.sessionStorage?.getUserId() ?? null,
      hasSession: () => this.sessionStorage !== null,
      isShuttingDown: () => this.shuttingDown,
      emptyMachineState: emptyMachineCredentialState,
      detectMachineCredentials,
      getLocalProviderCredentialSnapshot,
      resolveCodingCredentials: (force) => this.credentialManager.resolveCodingCredentials(force),
      onRetryError: (error) =>
        console.error('[Backend] credential refresh retry failed:', getErrorMessage(error)),
    });
    this.desktopToolBridge = new DesktopToolBridge({
      getSidecarClient: this.getSidecarClient,
      getLocalToolExecutor: () => config.localToolExecutor,
      isProjectRootRegistered: config.isProjectRootRegistered,
      onError: (error) => this.report(error),
    });
    this.runtime = new RuntimeProcessState({
      preparation: [
        // Sends the project folders before the configuration. Otherwise, the runtime could start a waiting prompt whose
        // project it doesn't know yet.
        { link: 'folders', perform: (assertCurrent) => this.sendProjectPaths(assertCurrent) },
        { link: 'application', perform: () => this.configureSidecarRuntime() },
      ],
      isShuttingDown: () => this.shuttingDown,
      onChange: (isReconnected) => {
        const isReady = this.runtime.getReport()?.phase === 'ready';
        this.hostActions.follow(isReady ? this.runtime.getIdentity() : null);
        if (isReconnected) this.emit('reconnected');
        this.emitReadiness();
      },
      onError: (error) => this.report(error),
    });
    this.hostActions = new HostActionLink({
      ...config.hostActions,
      isConnected: () => !this.shuttingDown && this.getRuntimeAvailability().connected,
      onStatusChange: () => this.emit('hostActionAvailability'),
    });
  }

  isReady = (): boolean => this.initialized;
  isSidecarReady = (): boolean => this.client?.isReady() ?? false;
  getConfig = (): BackendConfig => this.config;
  getSessionStorage = (): SessionStorage | null => this.sessionStorage;
  getSidecarClient = (): SidecarClient | null => this.client;

  getRuntimeAvailability = (): RuntimeAvailability => {
    const hostActions = this.hostActions.getStatus();
    const { state, available, lastError, nextRetryAt } = hostActions;
    const process = this.client?.getStatusSnapshot() ?? { status: 'error', lastError: null };
    const report = this.runtime.getReport();
    return {
      ...deriveRuntimeAvailability(
        process.status,
        report,
        Boolean(this.sessionStorage?.getSessionId()),
      ),
      missingLink: findMissingRequirement({
        process,
        preparation: this.runtime.getMissing(),
        report,
        hostActions: this.config.hostActions?.requestCredential ? hostActions : null,
      }),
      hostActionsState: state,
      hostActionsAvailable: available,
      hostActionsError: lastError,
      hostActionsNextRetryAt: nextRetryAt,
    };
  };

  /** Returns the runtime's current session with the cloud service, or null if it has none. */
  getRuntimeSessionIdentity = (): RuntimeSessionIdentity | null => this.runtime.getIdentity();

  /** Starts the runtime without waiting until it is ready. */
  async initialize(): Promise<void> {
    if (this.initialized) return;
    console.info('[backend] desktop connection config', {
      mode: this.config.mode,
      command: this.config.sidecar.command,
    });
    try {
      this.openSession();
      this.client = this.createSidecarClient();
      this.initialized = true;
      this.emit('ready');
    } catch (error) {
      this.report(error as Error);
      throw error;
    }
    // Ignores the error if the runtime doesn't start, because the client schedules the next attempt itself.
    this.client.connect().then(
      () => console.info('[Backend] vostrel-sidecar connected'),
      () => {},
    );
  }

  async shutdown(): Promise<void> {
    this.shuttingDown = true;
    this.forgetRuntime();
    await this.client?.stop();
    this.client = null;
    this.desktopToolBridge.clearCancellations();
    this.sessionStorage = null;
    await this.runtime.end();
    await this.hostActions.stop();
    this.initialized = false;
    this.shuttingDown = false;
  }

  /** Immediately retries failed connections instead of waiting for their next scheduled attempt. */
  async recover(): Promise<void> {
    await Promise.all([this.recoverRuntime(), this.hostActions.checkNow()]);
  }

  private async recoverRuntime(): Promise<void> {
    if (!this.client) throw createSidecarReadinessError('Local runtime is unavailable');
    if (!this.client.isReady()) return this.client.recoverLocalProcess();
    if (this.runtime.getMissing()) return this.runtime.prepare();
    const { phase, reasonCode } = this.runtime.getReport() ?? {};
    if (phase === 'auth_required' || reasonCode === CREDENTIAL_REFRESH_PENDING) {
      await this.credentialSynchronizer.updateCredentials(true);
      return;
    }
    await this.client.retryBackendSession();
  }

  async refreshToolCatalog(reason = 'tool-catalog-refresh'): Promise<void> {
    if (!this.initialized || !this.sessionStorage?.getSessionId()) return;
    this.awaitSidecarReady();
    await this.configureSidecarRuntime();
    console.info(`[Backend] ${reason}: sidecar tool catalog refreshed`);
  }

  async refreshAuthenticationCredentials(): Promise<void> {
    // If the runtime hasn't received its configuration yet, sends the whole configuration, which already includes the
    // changed credentials.
    if (this.isSidecarReady() && this.runtime.getMissing()) return this.runtime.prepare();
    await this.credentialSynchronizer.refreshAuthenticationCredentials();
  }

  refreshCredentials(
    options?: Parameters<RuntimeCredentialSynchronizer['refreshCredentials']>[0],
  ): Promise<void> {
    return this.credentialSynchronizer.refreshCredentials(options);
  }

  async respondToPermission(
    correlationId: string,
    { allowed, reason, choiceId }: Omit<PermissionDecision, 'requestId'>,
  ): Promise<void> {
    if (allowed && !choiceId) throw new Error('Permission approval is missing choiceId');
    const requestId = correlationId.startsWith(SIDECAR_CORRELATION_PREFIX)
      ? correlationId.slice(SIDECAR_CORRELATION_PREFIX.length)
      : correlationId;
    await this.requireLocalSidecarClient().respondToPermission(requestId, {
      allowed,
      reason,
      choiceId,
    });
  }

  async submitSidecarPrompt(
    submission: PreparedPromptSubmission,
  ): Promise<PromptSubmissionReceipt> {
    if (!this.acceptsPrompts()) {
      throw createSidecarReadinessError(
        'The backend connection is unavailable. Your draft is preserved.',
      );
    }
    const request = createSubmitPromptRequest(submission);
    const response = await this.requireLocalSidecarClient().submitPrompt(request);
    return {
      status: response.status,
      commandId: response.commandId || undefined,
      actorSequence: response.actorSequence || undefined,
      messageId: response.messageId || undefined,
      assistantMessageId: response.assistantMessageId || undefined,
      promotionApplied: response.promotionApplied,
    };
  }

  async prepareSidecarConversation(conversationId: string): Promise<void> {
    if (!this.acceptsPrompts()) return;
    await this.requireLocalSidecarClient().prepareConversation(conversationId);
  }

  async cancelSidecarConversation(conversationId: string, targetCommandId?: string) {
    this.desktopToolBridge.abortForConversation(conversationId);
    if (!this.initialized || !this.sessionStorage?.getSessionId()) {
      throw createSidecarReadinessError('Backend not ready');
    }
    await this.requireLocalSidecarClient().cancelConversation(conversationId, targetCommandId);
  }

  async updateSidecarPermissionMode(conversationId: string, permissionMode: string): Promise<void> {
    this.awaitSidecarReady();
    const client = this.requireLocalSidecarClient();
    await client.updateConversationPermissionMode(conversationId, permissionMode);
  }

  registerSidecarProjectPath = async (path: string): Promise<void> =>
    this.requireLocalSidecarClient().registerProjectPath(path);

  replaceSidecarProjectPaths = async (paths: Iterable<string>): Promise<void> =>
    this.requireLocalSidecarClient().replaceProjectPaths(paths);

  /** Despite its name, never waits: throws an error if the agent runtime isn't ready. */
  awaitSidecarReady(): void {
    if (!this.initialized || !this.sessionStorage?.getSessionId()) {
      throw createSidecarReadinessError('Backend not ready');
    }
    const { connected, lastError, phase, retryable } = this.getRuntimeAvailability();
    if (connected) return;
    throw createSidecarReadinessError(lastError ?? 'The backend connection is not ready.', {
      ...(phase === 'auth_required' && { code: SIDECAR_AUTH_REQUIRED_CODE }),
      retryable,
    });
  }

  private acceptsPrompts = (): boolean =>
    this.initialized && this.getRuntimeAvailability().promptSubmissionAvailable;

  private requireLocalSidecarClient(): SidecarClient {
    if (!this.client?.isReady()) {
      throw createSidecarReadinessError('The local runtime is offline or unavailable.');
    }
    return this.client;
  }

  private report(error: Error): void {
    if (this.listenerCount('error') > 0) this.emit('error', error);
  }

  private emitReadiness = (): void => {
    this.emit('sidecarReadiness', this.getRuntimeAvailability());
  };

  /** Reuses the stored session ID after a restart, unless another account has signed in. */
  private openSession(): void {
    const storage = this.config.sessionStorage;
    this.sessionStorage = storage;
    const { accountId } = this.config.cloud.credentialProvider();
    const isAnother = accountId !== null && accountId !== storage.getUserId();
    if (!storage.getSessionId() || isAnother) storage.setSessionId(randomUUID());
    if (accountId !== storage.getUserId()) storage.setUserId(accountId);
  }

  private createSidecarClient(): SidecarClient {
    const client = new SidecarClient(this.config.sidecar);
    client.on('error', (error) => {
      console.error('[Backend] SidecarClient error:', error.message);
    });
    client.on('status', ({ status }) => {
      if (status !== 'ready') this.forgetRuntime();
      this.emitReadiness();
    });
    client.on('runtimeStatus', (report) => this.runtime.receive(report));
    client.on('localReady', () => this.runtime.prepare().catch(() => {}));
    client.on('processRestartScheduled', ({ attempt }) => this.emit('reconnecting', attempt));
    client.on('exit', (exit) => this.sidecarExited(exit));
    client.on('sidecarLog', (chunk) => this.emit('sidecarLog', chunk));
    client.on('sidecarLogEnd', () => this.emit('sidecarLogEnd'));
    client.on('permissionRequest', (event) =>
      this.emit('permissionRequest', normalizeSidecarPermissionPrompt(event)),
    );
    client.on('event', (event) => this.forward(event));
    client.on('eventStreamInterrupted', () =>
      this.emit('sidecarEvent', { type: 'sidecar.event_stream_interrupted' }),
    );
    client.on('desktopToolRequest', (event) => {
      if (!isSidecarDesktopToolRequest(event)) {
        this.report(new Error('Malformed sidecar desktop tool request'));
      } else if (!this.shuttingDown) {
        void this.desktopToolBridge.handleRequest(event);
      }
    });
    client.on('desktopToolCancelled', (event) => {
      if (!isCancellation(event)) {
        this.report(new Error('Malformed sidecar desktop tool cancellation'));
      } else if (!this.shuttingDown) {
        this.desktopToolBridge.rememberCancellation(String(event.requestId));
      }
    });
    return client;
  }

  private forgetRuntime(): void {
    this.runtime.begin();
    this.credentialSynchronizer.reset();
    // Cancels running tool calls. Otherwise, their questions to the user could still be shown after another account has
    // signed in.
    this.desktopToolBridge.abortAll();
    this.hostActions.follow(null);
  }

  private sidecarExited({ code, signal }: SidecarExit): void {
    console.warn('[Backend] SidecarClient exited', { code, signal });
    if (!this.shuttingDown) {
      this.emit('disconnect');
      this.emitReadiness();
    }
    this.emit('sidecarLogEnd');
  }

  private forward(event: SidecarEvent): void {
    if (event.type === 'sidecar.backend_auth_required') {
      const { credentialVersion: version } = event;
      const observed = typeof version === 'number' ? version : undefined;
      this.credentialSynchronizer.recoverAutomatically(observed).catch((error) => {
        console.error(
          '[Backend] failed to provide refreshed sidecar credentials',
          getErrorMessage(error),
        );
        this.report(error);
      });
    }
    if (event.type === 'sidecar.task_event' && isTaskEvent(event.event)) {
      this.emit('taskEvent', event.event);
    }
    this.emit('sidecarEvent', event);
  }

  private async configureSidecarRuntime(): Promise<void> {
    const originRuntimeId = this.sessionStorage?.getSessionId();
    if (this.shuttingDown || !this.isSidecarReady() || !originRuntimeId) {
      throw this.credentialSynchronizer.configureError({ status: 'no_credentials' });
    }
    await this.credentialSynchronizer.configureRuntime(async () => ({
      apiBaseUrl: this.config.apiBaseUrl,
      originRuntimeId,
      additionalTools: await this.additionalToolDefinitions(),
    }));
  }

  private async additionalToolDefinitions(): Promise<Record<string, unknown>[]> {
    try {
      const definitions = (await this.config.additionalToolDefinitions?.()) ?? [];
      return definitions.map((definition) => ({ ...definition }));
    } catch (error) {
      console.error(
        '[Backend] Failed to load additional tool definitions:',
        getErrorMessage(error),
      );
      return [];
    }
  }

  private async sendProjectPaths(assertCurrent: () => void): Promise<void> {
    const paths = await this.config.initialProjectPathsProvider?.();
    assertCurrent();
    if (paths) await this.client?.replaceProjectPaths(paths);
  }
}
