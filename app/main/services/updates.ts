/*
 * Creates the application updater and connects it to the session, the main window and the update
 * channels. Requests from the page go to the updater, and its state changes travel back over the
 * same group of channels. The updater asks for request headers, a restart confirmation and the
 * installed version through callbacks, so these are worked out when needed. A first check starts
 * during creation, and a later sign-in lets the updater resume.
 */
import { join } from 'node:path';
import { CleanUps } from '../../../base/common/clean-ups';
import { getErrorMessage } from '../../../base/common/message-of';
import { isDevelopmentRun } from '../../../base/common/setting-names';
import { runProgram } from '../../../base/node/run-program';
import type { RuntimeHandoff } from '../../features/runtime-handoff/main/runtime-handoff-channels';
import { updateChannels } from '../../shared/channels/updates';
import type { KeptTextStore } from '../kept-texts/kept-text-store';
import { resolveReleaseConfiguration } from '../release-configuration';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { AppUpdater } from '../updates/app-updater';
import { defaultResolveMacAppBundlePath, defaultSpawnInstallHelper } from '../updates/mac-install';
import { UpdateError } from '../updates/update-errors';
import { createFileAppUpdateJournalStore } from '../updates/update-journal';
import { resolveAppUpdateSupport } from '../updates/update-support';
import { showQuitConfirmation } from '../window/quit-confirmation';
import { sendToRenderer } from '../window/send-to-renderer';
import type { Service } from './service';

/**
 * Has three outcomes: headers with the token, null if there is no token, or an error if the
 * session can't be renewed at the moment. The error keeps a passing failure apart from a user who
 * is signed out. For the token `abc`, the result is `{ Authorization: 'Bearer abc' }`.
 */
async function getRequestHeaders(supervisor: DesktopSessionSupervisor) {
  const { refreshStatus, accessToken } = await supervisor.acquireAccessToken();
  if (refreshStatus === 'transient') {
    const message = 'Update authentication is temporarily unavailable.';
    throw new UpdateError(message, 'update_auth_temporarily_unavailable');
  }
  return accessToken ? { Authorization: `Bearer ${accessToken}` } : null;
}

/**
 * Asks macOS's `plutil` for the value, because an `Info.plist` may be in a binary format that
 * can't be read as text. The `-o -` arguments send the result to standard output. Output of `412`
 * and a line break becomes `412`. A missing path or a nonzero exit code gives null.
 */
async function readBundleVersion(appBundlePath: string | null): Promise<string | null> {
  if (!appBundlePath) return null;
  const plist = join(appBundlePath, 'Contents', 'Info.plist');
  const { code, stdout } = await runProgram('plutil', [
    '-extract',
    'CFBundleVersion',
    'raw',
    '-o',
    '-',
    plist,
  ]);
  return code === 0 ? stdout.toString().trim() : null;
}

export interface Updates {
  updater: AppUpdater;
  /** Must be called when the access token has changed, because the user may have signed in or out. */
  tokenChanged(): void;
  close(): void;
}

/** Keeps packaged applications up to date. Other builds only report that updates aren't available. */
export const updates: Service<
  Updates,
  {
    keptTexts: KeptTextStore;
    runtimeHandoff: RuntimeHandoff;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create(context, services) {
    const { shell, env, apiBaseUrl, userDataPath, isPackagedApp, mainWindow } = context;
    const { application, channels, windows } = shell;
    const release = resolveReleaseConfiguration(env);
    const appBundlePath = defaultResolveMacAppBundlePath();
    // Created for unsupported builds too, so the channels below have an updater to answer them.
    // `support` tells it whether updates are possible.
    const updater = new AppUpdater({
      updates: shell.updates,
      support: resolveAppUpdateSupport({
        isDevelopment: isDevelopmentRun(env),
        isPackaged: isPackagedApp,
        platform: process.platform,
        release,
      }),
      currentVersion: application.version,
      release,
      apiBaseUrl,
      userDataPath,
      journalStore: createFileAppUpdateJournalStore(userDataPath),
      getRequestHeaders: () => getRequestHeaders(services.sessionSupervisor),
      // Handoffs and unsent text are checked at the time of the question, so the dialog warns
      // about what a restart would interrupt or lose then.
      confirmRestart: async () =>
        showQuitConfirmation(windows, mainWindow.current(), {
          restart: false,
          installingUpdate: true,
          interruptsHandoff: services.runtimeHandoff.hasUnsafeOperations(),
          losesUnsentText: await services.keptTexts.wouldLoseUnsentText(),
        }),
      processId: process.pid,
      // Doesn't ask for confirmation, because the user has already agreed to restart for the update.
      quit: context.quitWithoutConfirmation,
      exit: () => application.exit(0),
      onStateChanged: (state) =>
        sendToRenderer(mainWindow.current(), updateChannels.onStateChanged, state),
      appBundlePath,
      // The bundle path is fixed at creation, but the version is read from disk at each call, so a
      // bundle that was replaced meanwhile reports its new version.
      readBundleVersion: () => readBundleVersion(appBundlePath),
      spawnInstallHelper: defaultSpawnInstallHelper,
    });
    // Collects the functions that remove the four request handlers, so that `close` can undo them
    // together.
    const cleanUps = new CleanUps();
    cleanUps.add(
      channels.handle(updateChannels.getState, updater.getState),
      channels.handle(updateChannels.checkForUpdates, () => updater.checkForUpdates(true)),
      channels.handle(updateChannels.downloadUpdate, () => updater.downloadUpdate()),
      channels.handle(updateChannels.restartToUpdate, () => updater.restartToUpdate()),
    );
    // Isn't awaited, so startup doesn't wait for the network. A failure is logged as a warning and
    // doesn't prevent the service from being created.
    updater.startupCheck().catch((error) => {
      console.warn('[updater] the first check for updates failed', getErrorMessage(error));
    });
    return {
      updater,
      // Does nothing after a sign-out, since there is no token to resume with. The session
      // supervisor calls this on each token change, so it must return quickly and handle its own
      // errors.
      tokenChanged() {
        if (!services.sessionSupervisor.getAccessToken()) return;
        updater.resumeAfterAuthentication().catch((error) => {
          console.warn('[updater] authenticated resume failed', getErrorMessage(error));
        });
      },
      close() {
        updater.close();
        cleanUps.run();
      },
    };
  },
  close: (updates) => updates.close(),
};
