/*
 * Wires up the logging and sharing of diagnostics. Output of the agent runtime goes through the
 * sidecar log to the diagnostics of the context, whose log sink is the sharing runtime. The
 * consent service puts a controller on top of the same runtime, API client and device ID store and
 * opens it to the window. Because consent belongs to an account, it is read again whenever the
 * access token changes.
 */
import { join } from 'node:path';
import { getErrorMessage } from '../../../base/common/message-of';
import { resolveAccountId } from '../../shared/access-token';
import { DiagnosticsApiClient } from '../diagnostics/diagnostics-api-client';
import { DiagnosticsConsentController } from '../diagnostics/diagnostics-consent-controller';
import { DiagnosticsDeviceIdStore } from '../diagnostics/diagnostics-device-id-store';
import { shouldMirrorSidecarLogs } from '../diagnostics/diagnostics-harness';
import { DiagnosticsRuntime } from '../diagnostics/diagnostics-runtime';
import { LocalConsentStore } from '../diagnostics/local-consent-store';
import { setupDiagnosticsIpc } from '../diagnostics/setup-diagnostics-ipc';
import { SidecarLogCapture } from '../diagnostics/sidecar-log-capture';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { Service } from './service';

/** Logs the agent runtime's output line by line. */
export const sidecarLog: Service<SidecarLogCapture> = {
  create({ diagnostics, env }) {
    // Decided once at creation, so a later change of the environment has no effect on a running
    // application.
    const isMirrored = shouldMirrorSidecarLogs(env);
    return new SidecarLogCapture((stream, level, message) => {
      diagnostics.captureSidecarLog(stream, level, message);
      if (isMirrored) diagnostics.mirrorSidecarLogToConsole(level, message);
    });
  },
  // The capture can still hold output that it has not passed on, which would be missing from the
  // log without this.
  close: (capture) => capture.flush(),
};

export interface DiagnosticsSharing {
  runtime: DiagnosticsRuntime;
  api: DiagnosticsApiClient;
  device: DiagnosticsDeviceIdStore;
}

export const diagnosticsSharing: Service<
  DiagnosticsSharing,
  { sessionSupervisor: DesktopSessionSupervisor; sidecarLog: SidecarLogCapture }
> = {
  create(context, { sessionSupervisor, sidecarLog }) {
    const { application } = context.shell;
    // Shared parent of separate subfolders. With the user data in /data, the runtime uses
    // /data/diagnostics/sharing and the consent store further down uses /data/diagnostics/consent.
    const folder = join(context.userDataPath, 'diagnostics');
    const api = new DiagnosticsApiClient(context.apiBaseUrl);
    const device = new DiagnosticsDeviceIdStore(folder);
    // The collector script lies in the resources of a packaged application, but in the build
    // output during development: for the application folder /app, that is
    // /app/dist/release/local/diagnostics-collector.js.
    const builtFolder = context.isPackagedApp
      ? application.resourcesFolder
      : join(application.applicationFolder, 'dist', 'release');
    const runtime = new DiagnosticsRuntime({
      rootFolder: join(folder, 'sharing'),
      captureBoundary: sidecarLog.discardPending,
      collectorScript: join(builtFolder, 'local', 'diagnostics-collector.js'),
      scriptRuntime: () => application.scriptRuntime(),
      api,
      getDeviceId: device.getDeviceId,
      // The fallback makes sure that accountScope gets a string even if the token reveals no
      // account.
      scopeOfToken: (token) => device.accountScope(resolveAccountId(token) ?? ''),
      // Without force, the session's present token is enough. With force, the session
      // authenticates again, and its token counts only if the status is 'ok'; for any other status
      // the result is null, even if a token came along.
      async getAccessToken({ force }) {
        if (!force) return sessionSupervisor.getAccessToken();
        const { refreshStatus, accessToken } = await sessionSupervisor.retryAuthentication();
        return refreshStatus === 'ok' ? accessToken : null;
      },
    });
    context.diagnostics.setLogSink(runtime);
    return { runtime, api, device };
  },
  close: ({ runtime }) => runtime.suspend(),
};

export interface DiagnosticsConsent {
  /** Must be called when the access token has changed, because the user may have signed in or out. */
  tokenChanged(): void;
  close(): void;
}

export const diagnosticsConsent: Service<
  DiagnosticsConsent,
  { diagnosticsSharing: DiagnosticsSharing; sessionSupervisor: DesktopSessionSupervisor }
> = {
  create({ shell, userDataPath }, { diagnosticsSharing, sessionSupervisor }) {
    const controller = new DiagnosticsConsentController({
      ...diagnosticsSharing,
      store: new LocalConsentStore(join(userDataPath, 'diagnostics', 'consent')),
      getAccessToken: sessionSupervisor.getAccessToken,
      // Null means that nobody is signed in. The snapshot is taken at each call, so the answer
      // follows sign-ins and sign-outs.
      getAccountId: () => sessionSupervisor.getSnapshot().user?.id ?? null,
    });
    const removeChannels = setupDiagnosticsIpc(shell.channels, controller);
    return {
      // Cancels first, so that a late answer for the previous account is not taken for the new
      // one. In the reverse order, the new request could be cancelled too. The caller does not
      // wait for the consent and learns nothing of a failure, which is only logged.
      tokenChanged() {
        controller.cancelRequests();
        controller.getConsent().catch((error) => {
          console.warn(
            '[diagnostics] consent refresh after token change failed',
            getErrorMessage(error),
          );
        });
      },
      close() {
        controller.dispose();
        removeChannels();
      },
    };
  },
  close: (consent) => consent.close(),
};
