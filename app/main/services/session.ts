/*
 * Builds the desktop session and connects it to the rest of the main process. The supervisor loads
 * and saves its refresh token through storage based on the shell's secrets. When its access token
 * changes, its callbacks inform the backend, the custody client, the GitHub integration,
 * diagnostics consent and updates, while session snapshots and sign-in errors go to the main
 * window. The remaining services answer session requests over channels and give device
 * registration access to the current token and backend.
 */
import type { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import { authChannels } from '../../shared/channels/auth';
import { backendChannels } from '../../shared/channels/backend';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { desktopProfileStorage } from '../session/desktop-profile-storage';
import { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { createDeviceRegistration } from '../session/device-registration';
import { createRefreshTokenStorage } from '../session/refresh-token-storage';
import { setupDesktopSessionIpc } from '../session/session-channels';
import { SessionStorage } from '../session/session-storage';
import {
  isDevAuthExecutionMode,
  performDevLogin,
  resolveConfiguredDevAuthProfile,
} from '../sign-in/dev-login';
import { sendToRenderer } from '../window/send-to-renderer';
import type { DiagnosticsConsent } from './diagnostics';
import type { GitHub } from './github';
import type { Service } from './service';
import type { Updates } from './updates';

export const sessionStorage: Service<SessionStorage> = {
  create: ({ userDataPath, shell }) =>
    new SessionStorage({ userDataPath, homeFolder: shell.application.homeFolder() }),
};

export const sessionSupervisor: Service<
  DesktopSessionSupervisor,
  {
    backendLifecycle: BackendLifecycle<Backend>;
    browserWorkspaces: BrowserWorkspaceService;
    custodyClient: ForgeCustodyClient;
    diagnosticsConsent: DiagnosticsConsent;
    github: GitHub;
    updates: Updates;
  }
> = {
  create({ shell, env, apiBaseUrl, userDataPath, isPackagedApp, mainWindow }, services) {
    // Only the backend lifecycle is taken out here. `SERVICES` creates the custody client, GitHub,
    // diagnostics consent and updates after this service, so the callbacks below must look them up
    // in `services` when they run. Destructuring them at this point would read them too early.
    const { backendLifecycle } = services;
    const { readStoredRefreshToken, writeStoredRefreshToken } = createRefreshTokenStorage(
      userDataPath,
      shell.secrets,
    );
    // Outside the development sign-in mode this is null, and spreading null below adds nothing, so
    // the supervisor gets no `devLogin` option at all.
    const devProfile = isDevAuthExecutionMode(isPackagedApp, env)
      ? resolveConfiguredDevAuthProfile(env)
      : null;
    return new DesktopSessionSupervisor({
      apiBaseUrl,
      ...desktopProfileStorage(userDataPath, apiBaseUrl),
      readRefreshToken: readStoredRefreshToken,
      writeRefreshToken: writeStoredRefreshToken,
      ...(devProfile && {
        devLogin: () => performDevLogin(devProfile, { apiBaseUrl, isPackaged: isPackagedApp, env }),
      }),
      // Also runs when the token is removed, with `token` set to null. The custody client's tokens
      // are then forgotten, so that they don't outlive the session. The callback itself is
      // synchronous: the custody refresh and the provider sync continue in the background.
      onAccessTokenAssigned(previousToken, token) {
        backendLifecycle.handleDesktopAccessTokenAssigned(previousToken, token);
        void services.custodyClient.refreshIfStale();
        if (!token) services.custodyClient.forgetTokens();
        // A failed sync is ignored, so it can't disturb the assignment of the token or surface as
        // an unhandled rejection.
        services.github.integration.syncSourceProvider().catch(() => {});
      },
      onAccessTokenChanged: (reason) => {
        services.diagnosticsConsent.tokenChanged();
        services.updates.tokenChanged();
        // Stops all previews after signing out, because the user could no longer see or stop them.
        if (reason === 'desktop-logout') {
          // Isn't awaited, so slow or failing previews don't hold up passing the token change to
          // the backend below.
          services.browserWorkspaces.stopAllPreviews().catch((error) => {
            console.error('Could not stop the previews after the user signed out:', error);
          });
        }
        backendLifecycle.propagateAccessTokenChange(reason).catch((error) => {
          console.error('Failed to propagate refreshed desktop access token:', error);
        });
      },
      // The window is looked up for each snapshot, so the message goes to the window that is
      // current at that moment.
      onSnapshotChanged: (snapshot) =>
        sendToRenderer(mainWindow.current(), authChannels.onSessionChanged, snapshot),
      onReauthenticationRequired: () =>
        sendToRenderer(mainWindow.current(), backendChannels.onError, {
          message: 'Authentication expired. Please sign in again.',
        }),
    });
  },
};

export const sessionRequests: Service<
  Unsubscribe,
  { sessionSupervisor: DesktopSessionSupervisor }
> = {
  create: ({ shell }, { sessionSupervisor }) =>
    setupDesktopSessionIpc(shell.channels, sessionSupervisor),
  // The created value is itself the function that undoes the setup, so closing means calling it.
  close: (cleanUp) => cleanUp(),
};

export const deviceRegistration: Service<
  () => Promise<void>,
  { backendLifecycle: BackendLifecycle<Backend>; sessionSupervisor: DesktopSessionSupervisor }
> = {
  // Hands over functions instead of values, so the backend and the token can be read when they are
  // needed rather than fixed at startup. They are passed without their objects and must therefore
  // work when called that way.
  create: ({ apiBaseUrl }, { backendLifecycle, sessionSupervisor }) =>
    createDeviceRegistration({
      apiBaseUrl,
      getBackend: backendLifecycle.current,
      getAccessToken: sessionSupervisor.getAccessToken,
    }),
};
