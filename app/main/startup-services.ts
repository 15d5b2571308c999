/*
 * Builds the session, sign-in and agent runtime services, registers the remaining channels, and
 * lists what has to be closed on quitting. Each entry's `create` gets the startup context, and its
 * result is available to other entries in `services` under the entry's name. The order matters,
 * because some entries read earlier results immediately, while others read later ones only inside
 * callbacks. `setupApplicationChannels` comes after the list, and `quitSteps` uses the cleanup
 * functions that the entries returned.
 */
import { authChannels } from '../shared/channels/auth';
import { backendChannels } from '../shared/channels/backend';
import { setupApplicationIpc } from './application-channels';
import { createBackendLifecycle } from './backend/backend-lifecycle';
import { createDesktopSetup } from './desktop-setup';
import { setupHeadlessOutageControl } from './development/headless-control';
import { emitMockedRuntimeReady, setupMockedE2eRuntimeIpc } from './development/mocked-runtime';
import { isMockedE2eRuntimeIpcEnabled } from './development/switches';
import type { QuitStep } from './quit-sequence';
import type { Services, StartupContext, StartupEntry } from './services';
import { accessTokenForRequest } from './session/access-token-for-request';
import { desktopProfileStorage } from './session/desktop-profile-storage';
import { DesktopSessionSupervisor } from './session/desktop-session-supervisor';
import { setupDeviceIdentityIpc } from './session/device-identity-channel';
import { createDeviceRegistration } from './session/device-registration';
import { createRefreshTokenStorage } from './session/refresh-token-storage';
import { setupDesktopSessionIpc } from './session/session-channels';
import { SessionStorage } from './session/session-storage';
import {
  isDevAuthExecutionMode,
  performDevLogin,
  resolveConfiguredDevAuthProfile,
} from './sign-in/dev-login';
import { setupAuthIpc } from './sign-in/setup-auth-ipc';
import { sendToRenderer } from './window/send-to-renderer';

/** What the application is made of, in the order in which it is built. */
export const STARTUP_SERVICES: readonly StartupEntry[] = [
  {
    name: 'sessionStorage',
    create: ({ userDataPath }) => new SessionStorage({ userDataPath }),
  },
  {
    name: 'desktopSetup',
    // Passes `mainWindow.current` as a function, not its result, so that the window can be looked
    // up when it is needed.
    create: ({ shell, mainWindow, isPackagedApp }) =>
      createDesktopSetup(shell.channels, mainWindow.current, isPackagedApp),
  },
  {
    name: 'backendLifecycle',
    create: ({ env, mainWindow, services }) =>
      createBackendLifecycle({
        // The supervisor is the next entry and doesn't exist yet. It must be read inside this
        // function, when a token is requested, and not while the lifecycle is being created.
        getAccessToken: () => services.sessionSupervisor.getAccessToken(),
        getMainWindow: mainWindow.current,
        ...(isMockedE2eRuntimeIpcEnabled(env) && { emitMockedRuntimeReady }),
      }),
  },
  { name: 'sessionSupervisor', create: createSessionSupervisor },
  {
    name: 'cleanupDesktopSessionIpc',
    // The result is a cleanup function, which `quitSteps` later uses to close these channels.
    create: ({ shell, services }) =>
      setupDesktopSessionIpc(shell.channels, services.sessionSupervisor),
  },
  {
    name: 'cleanupAuthIpc',
    create: ({ shell, apiBaseUrl, mainWindow, services }) =>
      setupAuthIpc({
        shell,
        apiBaseUrl,
        getMainWindow: mainWindow.current,
        focusMainWindow: mainWindow.focus,
        getAccessToken: () => accessTokenForRequest(services.sessionSupervisor),
        // Calls the method on the supervisor itself, so that it keeps its `this`.
        onOAuthTicket: (payload) => services.sessionSupervisor.completeOAuthTicket(payload),
      }),
  },
  {
    name: 'cleanupDeviceIdentityIpc',
    // Reads the storage and the supervisor immediately, so this entry must stay behind both.
    create: ({ shell, apiBaseUrl, services }) =>
      setupDeviceIdentityIpc(
        shell.channels,
        services.sessionStorage,
        createDeviceRegistration({
          apiBaseUrl,
          // No agent runtime is linked yet, and without one there is nothing to register.
          getBackend: () => null,
          getAccessToken: services.sessionSupervisor.getAccessToken,
        }),
      ),
  },
];

/**
 * Connects the supervisor with stored tokens, the agent runtime and the window. Token changes go
 * to the backend lifecycle, and changes of the session go to the interface.
 */
function createSessionSupervisor({
  shell,
  env,
  apiBaseUrl,
  userDataPath,
  isPackagedApp,
  mainWindow,
  services,
}: StartupContext): DesktopSessionSupervisor {
  const { readStoredRefreshToken, writeStoredRefreshToken } = createRefreshTokenStorage(
    userDataPath,
    shell.secrets,
  );
  // Null outside the development sign-in mode. Spreading null adds nothing, so the supervisor then
  // gets no `devLogin` option at all.
  const devProfile = isDevAuthExecutionMode(isPackagedApp, env)
    ? resolveConfiguredDevAuthProfile(env)
    : null;
  // Read during creation, unlike the lifecycle's own access to the supervisor. This is why
  // `backendLifecycle` must come first in the list, although the two use each other.
  const { backendLifecycle } = services;
  return new DesktopSessionSupervisor({
    apiBaseUrl,
    ...desktopProfileStorage(userDataPath, apiBaseUrl),
    readRefreshToken: readStoredRefreshToken,
    writeRefreshToken: writeStoredRefreshToken,
    ...(devProfile && {
      devLogin: () => performDevLogin(devProfile, { apiBaseUrl, isPackaged: isPackagedApp, env }),
    }),
    onAccessTokenAssigned: backendLifecycle.handleDesktopAccessTokenAssigned,
    // Nothing waits for this promise, so a failure is logged here; otherwise it would be an
    // unhandled rejection.
    onAccessTokenChanged: (reason) => {
      backendLifecycle.propagateAccessTokenChange(reason).catch((error) => {
        console.error('Failed to propagate refreshed desktop access token:', error);
      });
    },
    // Looks up the window for each snapshot, so that the message goes to the window that is
    // current at that moment.
    onSnapshotChanged: (snapshot) =>
      sendToRenderer(mainWindow.current(), authChannels.onSessionChanged, snapshot),
    // Uses the backend's error channel, not the session channel, so the interface receives this
    // like an error of the backend.
    onReauthenticationRequired: () =>
      sendToRenderer(mainWindow.current(), backendChannels.onError, {
        message: 'Authentication expired. Please sign in again.',
      }),
  });
}

/**
 * The two requests reach different callers: `restart` goes to the application's channels, and
 * `quitWithoutQuestion` only to the headless control.
 */
export interface QuitRequests {
  restart: () => void;
  /** For a program that drives the application and cannot answer a question. */
  quitWithoutQuestion: () => void;
}

/** Registered after the services, whose channels some of these take over. */
export function setupApplicationChannels(
  { shell, env, mainWindow }: Omit<StartupContext, 'services'>,
  { restart, quitWithoutQuestion }: QuitRequests,
): void {
  const getMainWindow = mainWindow.current;
  setupMockedE2eRuntimeIpc(shell.channels, getMainWindow, env);
  setupApplicationIpc(shell, getMainWindow, restart);
  setupHeadlessOutageControl({
    application: shell.application,
    getMainWindow,
    requestShutdown: quitWithoutQuestion,
    env,
  });
}

/** What ends before the process does, in this order. */
export function quitSteps(services: Services): QuitStep[] {
  // Reads the cleanup functions right away, so all entries must have been built. The agent runtime
  // is looked up only when its step runs; if there is none, that step does nothing.
  return [
    { name: 'sign-in', close: services.cleanupAuthIpc },
    { name: 'session', close: services.cleanupDesktopSessionIpc },
    { name: 'device identity', close: services.cleanupDeviceIdentityIpc },
    { name: 'agent runtime', close: () => services.backendLifecycle.current()?.shutdown() },
  ];
}
