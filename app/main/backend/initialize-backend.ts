/*
 * Builds the connection to the agent runtime for the signed-in account and wires it to the rest of
 * the main process. Initialization first resolves the tool environment, then creates the backend,
 * hands it to the caller, subscribes to its events and starts it, in that order. The events then
 * flow to the window, the permission broker, the log capture and the callbacks in the options.
 * Cloud tokens come from the session supervisor whenever the runtime asks, so the backend keeps no
 * token of its own from this code.
 */
import { join } from 'node:path';
import type { RuntimeApplication } from 'vostrel-sidecar-runtime/services/executables';
import type { SidecarEvent } from 'vostrel-sidecar-runtime/services/sidecar-client';
import {
  resolveSidecarRuntimeCommand,
  resolveSidecarSocketPath,
} from 'vostrel-sidecar-runtime/services/sidecar-launch';
import { resolveToolRuntimeEnv } from 'vostrel-sidecar-runtime/services/tool-runtime-env';
import { getErrorMessage } from '../../../base/common/message-of';
import type { Environment } from '../../../base/common/setting-names';
import { resolvedGitPath } from '../../../base/node/git';
import { decodeJwtExpiryMs, resolveAccountId } from '../../shared/access-token';
import {
  type BackendStatus,
  backendChannels,
  sidecarChannels,
} from '../../shared/channels/backend';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import type { SidecarLogCapture } from '../diagnostics/sidecar-log-capture';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { SessionStorage } from '../session/session-storage';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';
import type { Backend, BackendConfig } from './backend';
import type { AgentInstallationTracker } from './computer-setup';
import type { DesktopTools } from './desktop-tools';
import type { HostActionLinkOptions } from './host-actions/host-action-link';
import { createHostActionCredentialRequest } from './host-actions/request-host-action-credential';
import type { PermissionPrompts } from './permission-prompts';

const DEVELOPMENT_STARTUP_TIMEOUT_MS = 30_000;
const PACKAGED_STARTUP_TIMEOUT_MS = 60_000;

interface InitializeBackendOptions {
  app: RuntimeApplication;
  apiBaseUrl: string;
  env: Environment;
  sessionStorage: SessionStorage;
  sessionSupervisor: DesktopSessionSupervisor;
  desktopSetup: AgentInstallationTracker;
  permissions: PermissionPrompts;
  getMainWindow: WindowGetter;
  /**
   * Gives the backend in use at the moment of the call; event handlers compare it with their own
   * to recognize that they have been replaced.
   */
  getBackend: () => Backend | null;
  getStatus: () => BackendStatus;
  loadProjectPaths: () => Promise<Iterable<string>>;
  isProjectRootRegistered: (path: string) => boolean;
  registerDesktopDevice: () => Promise<void>;
  desktopTools: DesktopTools;
  credentials: BackendConfig['credentials'];
  hostOperations: Pick<HostActionLinkOptions, 'admit' | 'execute'>;
  sidecarLog: SidecarLogCapture;
  /** Called when the agent runtime's process has ended unexpectedly. */
  onRuntimeLost: () => void;
  /** Called when an agent's turn in this chat has ended or was stopped. */
  onTurnEnded: (conversationId: string) => void;
  /**
   * Called when an agent may have changed files in the chat's folder. `commandBegan` is the time when its shell command
   * started, if it ran one.
   */
  onFolderChanged: (conversationId: string, commandBegan?: number) => void;
}

/** Returns the functions that the connection to the agent runtime uses to read and renew the access token. */
function createCloudCredentials(supervisor: DesktopSessionSupervisor) {
  // These two are called without their object, so they must not depend on `this`. The renewal
  // methods below are called on the supervisor itself.
  const { getAccessToken, getSnapshot } = supervisor;
  return {
    // Reads the session at each call, so a renewed token or a changed generation is picked up
    // without a new backend.
    credentialProvider: () => ({
      accessToken: getAccessToken(),
      accountId: resolveAccountId(getAccessToken()),
      generation: getSnapshot().generation,
    }),
    // With `force`, authentication is retried; otherwise the supervisor is asked for a token in
    // the normal way.
    refreshAccessToken: async ({ force = false } = {}) => {
      const snapshot = await (force
        ? supervisor.retryAuthentication()
        : supervisor.acquireAccessToken());
      // The token is passed on only after a successful refresh. A snapshot can still hold one
      // after a failure, and the runtime should see the status instead of using that token.
      const accessToken = snapshot.refreshStatus === 'ok' ? snapshot.accessToken : null;
      const expiry = decodeJwtExpiryMs(snapshot.accessToken);
      // The lifetime is in whole seconds and never negative: an expiry 90,500 ms ahead gives 90,
      // while one that has passed or cannot be decoded gives 0.
      return {
        status: snapshot.refreshStatus,
        accessToken,
        expiresIn: Math.max(0, Math.floor(((expiry ?? 0) - Date.now()) / 1000)),
        reauthenticationRequired: snapshot.status === 'reauthentication_required',
        reason: snapshot.reauthenticationReason,
        retryAt: snapshot.retryAt,
        generation: snapshot.generation,
      };
    },
  };
}

/** Forwards the runtime's events to the window, and its permission prompts to the permission broker. */
function forwardEvents(backend: Backend, options: InitializeBackendOptions): void {
  const { getMainWindow, permissions, desktopSetup, getBackend, getStatus } = options;
  // Kept as a function and called per event, because the window may be closed or replaced during
  // the backend's life.
  const window = getMainWindow;
  // An earlier backend can still emit events after another has taken its place. Handlers that
  // change the shared permission prompts check this first, so that they do not touch the prompts
  // of its successor.
  const isCurrent = () => getBackend() === backend;
  backend.on('ready', () => {
    desktopSetup.firstConnectionAttemptEnded();
    sendToRenderer(window(), backendChannels.onReady);
  });
  backend.on('error', (error) => {
    console.error('Backend error:', error);
    sendToRenderer(window(), backendChannels.onError, { message: getErrorMessage(error) });
  });
  backend.on('disconnect', () => {
    // Removes the runtime's permission prompts, because the process that was waiting for the answers has ended.
    if (isCurrent()) permissions.broker.dropRemote();
    options.onRuntimeLost();
    sendToRenderer(window(), backendChannels.onDisconnect);
  });
  backend.on('reconnecting', (attempt) => {
    console.info('Local runtime process reconnecting, attempt', attempt);
    sendToRenderer(window(), backendChannels.onReconnecting, { attempt });
  });
  backend.on('reconnected', () => {
    console.info('Cloud runtime session reconnected');
    sendToRenderer(window(), backendChannels.onReconnected);
  });
  // The window gets the new status at once. Registering the device runs on its own, and a failure
  // is only logged, so it does not disturb the runtime.
  backend.on('sidecarReadiness', () => {
    sendToRenderer(window(), backendChannels.onRuntimeAvailability, getStatus());
    options
      .registerDesktopDevice()
      .catch((error) => console.warn('[Device]', getErrorMessage(error)));
  });
  backend.on('hostActionAvailability', () => {
    sendToRenderer(window(), backendChannels.onRuntimeAvailability, getStatus());
  });
  backend.on('taskEvent', (event) => sendToRenderer(window(), backendChannels.onTaskEvent, event));
  backend.on('permissionRequest', (prompt: PermissionPrompt) => {
    // Ignores permission prompts that were meant for a previous account.
    if (isCurrent()) permissions.addRuntimePrompt(prompt);
  });
  // Some events also have an effect in the main process; whatever their type, all are forwarded to
  // the window at the end. The fields are checked with `typeof` before use, and an event with an
  // unsuitable id skips its special handling.
  backend.on('sidecarEvent', (event: SidecarEvent) => {
    const { type, requestId, conversationId } = event;
    if (type === 'sidecar.permission_settled' && typeof requestId === 'string') {
      const promptConversationId = typeof conversationId === 'string' ? conversationId : undefined;
      // Takes the prompt out of the broker without settling it, because the event says that the
      // runtime's side is already settled.
      permissions.broker.claim(requestId, promptConversationId);
    }
    if (type === 'sidecar.turn_ended' && typeof conversationId === 'string') {
      options.onTurnEnded(conversationId);
    }
    if (type === 'sidecar.folder_changed' && typeof conversationId === 'string') {
      const { commandBegan } = event;
      // A missing or non-numeric time becomes NaN and then undefined, which the callback reads as
      // "no command ran"; 1500 is passed on as 1500. A time of 0 also counts as missing.
      options.onFolderChanged(conversationId, Number(commandBegan) || undefined);
    }
    sendToRenderer(window(), sidecarChannels.onEvent, event);
  });
  backend.on('sidecarLog', (output) => options.sidecarLog.capture(output));
  backend.on('sidecarLogEnd', options.sidecarLog.flush);
}

/** Returns the environment variables that tell the agent runtime where to find other programs. */
export type GetRuntimeEnvironment = () => Promise<Record<string, string>>;

/**
 * Returns a function that provides the environment variables with the paths of the agent runtime's programs. It
 * searches for the programs only at its first call, so those that are installed later are found only after a restart.
 */
export function createRuntimeEnvironmentGetter(
  app: RuntimeApplication,
  env: Environment,
  installedProgramVariables: Promise<Record<string, string> | null>,
): GetRuntimeEnvironment {
  // Filled at the first successful call and shared by later ones. If resolving the programs
  // throws, it stays null and the next call tries again.
  let environment: Record<string, string> | null = null;
  return async () => {
    const installed = await installedProgramVariables;
    // A null result means that setup was stopped, so no environment is built and the caller's
    // initialization fails.
    if (!installed) throw new Error('Provider setup stopped because the app is quitting');
    // The installed variables are used twice: as input, so that the search can take them into
    // account, and again at the end, so that they win over whatever the search found under the
    // same name. The path of the bundled `gh` is given only in a packaged app.
    environment ??= {
      ...resolveToolRuntimeEnv({
        app,
        env: { ...env, ...installed },
        gitBinPath: resolvedGitPath,
        githubCliPath: app.isPackaged ? join(app.resourcesPath, 'bin', 'gh') : undefined,
      }),
      ...installed,
    };
    return environment;
  };
}

/** Creates the connection to the agent runtime for the signed-in account. */
export async function initializeBackend(
  options: InitializeBackendOptions,
  getRuntimeEnvironment: GetRuntimeEnvironment,
  hold: (backend: Backend) => void,
): Promise<void> {
  const { app, env, sessionSupervisor } = options;
  const toolEnvironment = await getRuntimeEnvironment();
  // Checked after the wait above, during which the user may have signed out. Returning here is not
  // an error: no backend is created and `hold` is not called.
  if (!sessionSupervisor.getAccessToken()) return;
  if (process.platform === 'win32') {
    const message =
      'Desktop sidecar is not supported on Windows yet because named-pipe transport is not implemented.';
    // Sent to the window directly, because no backend exists yet whose error event could carry the
    // message.
    sendToRenderer(options.getMainWindow(), backendChannels.onError, { message });
    throw new Error(message);
  }
  const socketPath = resolveSidecarSocketPath({ userDataPath: app.userDataPath });
  const launcher = resolveSidecarRuntimeCommand(app, env);
  const { source, command, args } = launcher;
  console.info('[main] vostrel-sidecar launcher resolved', { source, command, args, socketPath });

  // Imports this only when it is needed, because the protocol's libraries would slow down the application's start.
  const { Backend } = await import('./backend');
  // Loading the module is another wait in which the session can end, so the token is checked again
  // right before the backend is created.
  if (!sessionSupervisor.getAccessToken()) return;
  // In the sidecar's environment, later entries win: the launcher's variables override the tool
  // paths, and the profile id overrides both. The command gets the same socket path that the
  // client connects to. Only the exact value "true" of the NATS variable leaves out
  // `requestCredential`; `admit` and `execute` are passed in either case.
  const backend = new Backend({
    mode: 'desktop',
    apiBaseUrl: options.apiBaseUrl,
    cloud: createCloudCredentials(sessionSupervisor),
    credentials: options.credentials,
    sessionStorage: options.sessionStorage,
    sidecar: {
      command,
      args: [...args, '--socket-path', socketPath],
      socketPath,
      env: {
        ...toolEnvironment,
        ...launcher.env,
        VOSTREL_DESKTOP_PROFILE_ID: app.userDataPath,
      },
      startupTimeoutMs: app.isPackaged
        ? PACKAGED_STARTUP_TIMEOUT_MS
        : DEVELOPMENT_STARTUP_TIMEOUT_MS,
      commandTimeoutMs: Number.parseInt(env.VOSTREL_SIDECAR_COMMAND_TIMEOUT ?? '', 10),
    },
    initialProjectPathsProvider: options.loadProjectPaths,
    additionalToolDefinitions: options.desktopTools.createDesktopToolDefinitions,
    localToolExecutor: options.desktopTools.execute,
    hostActions: {
      ...(env.VOSTREL_HOST_ACTION_NATS_DISABLED !== 'true' && {
        requestCredential: createHostActionCredentialRequest({
          apiBaseUrl: options.apiBaseUrl,
          // Called per credential request, so a reconnect after a long time does not reuse an old
          // token.
          accessTokenForRequest: () => accessTokenForRequest(sessionSupervisor),
        }),
      }),
      admit: options.hostOperations.admit,
      execute: options.hostOperations.execute,
    },
    isProjectRootRegistered: options.isProjectRootRegistered,
  });
  // The caller must hold the backend before it emits events, since `isCurrent` compares against
  // `getBackend()` and would otherwise drop its permission prompts. It also means that the caller
  // already has the backend if `initialize` rejects.
  hold(backend);
  // Subscribes before the start, so that events emitted during initialization, such as errors, are
  // not missed.
  forwardEvents(backend, options);
  await backend.initialize();
  console.info('Backend initialized successfully');
}
