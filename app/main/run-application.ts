import { join } from 'node:path';
import { isDevelopmentRun } from '../../base/common/setting-names';
import { writeToLogAndTerminal } from '../../base/node/start-script-messages';
import { isLoopbackUrl } from '../shared/loopback-url';
import {
  createScriptThatDefinesWindowSettings,
  WINDOW_SETTINGS_PATH,
} from '../shared/window-settings';
import type { DesktopShell } from '../shell';
import { createContentSecurityPolicy } from './content-security-policy';
import { DiagnosticsHarness } from './diagnostics/diagnostics-harness';
import { setupAsyncQuitGate } from './quit-gate';
import { redactUrl, resolveApiBaseUrl } from './release-configuration';
import {
  closeApplicationServices,
  createApplicationServices,
  QUIT_ORDER,
  SERVICES,
} from './services';
import type { ApplicationStart } from './start-application';
import { logStartupConfig } from './startup-environment';
import { createMainWindow } from './window/main-window';
import { showQuitConfirmation } from './window/quit-confirmation';
import { waitUntilDraftsAreSaved, waitUntilPageCanClose } from './window/wait-for-page';
import { registerWireframePreviewScheme } from './wireframes/wireframe-scheme';

/**
 * Creates the application's services while the browser is still starting, and then loads the interface into the window.
 */
export async function runApplication(
  shell: DesktopShell,
  {
    scriptFolder,
    env,
    quitWithoutConfirmation,
    getForcedQuitSignal,
    onUserCanceledQuit,
    launchLinks,
    windowPositionStore,
    resolvedEnvPath,
  }: ApplicationStart,
): Promise<void> {
  // Stops if the application was told to quit while its modules were loading.
  if (getForcedQuitSignal().aborted) return;
  const { application, windows } = shell;
  const { isPackaged: isPackagedApp, userDataFolder: userDataPath } = application;
  const diagnostics = new DiagnosticsHarness(join(userDataPath, 'diagnostics'));
  diagnostics.registerIpcHandlers(shell.channels);
  let restartRequested = false;
  const mainWindow = createMainWindow(
    shell,
    scriptFolder,
    windowPositionStore,
    env,
    diagnostics.attachWindow,
  );
  let cleanUp = async () => {};
  let isInstallingUpdate = () => false;
  let isMovingChat = () => false;
  let losesWords = async () => false;

  const confirmQuit = async (): Promise<boolean> => {
    if (isInstallingUpdate()) return true;
    await waitUntilDraftsAreSaved(shell.channels, mainWindow.current());
    const isLoss = await losesWords();
    if (getForcedQuitSignal().aborted) {
      if (!isLoss) return true;
      writeToLogAndTerminal(
        'Quitting would discard unsent text. Confirm or cancel in the Vostrel window.',
      );
    }
    const isConfirmed = await showQuitConfirmation(
      windows,
      mainWindow.current(),
      { restart: restartRequested, interruptsHandoff: isMovingChat(), losesUnsentText: isLoss },
      isLoss ? undefined : getForcedQuitSignal(),
    );
    if (!isConfirmed) {
      restartRequested = false;
      onUserCanceledQuit();
      return false;
    }
    if (getForcedQuitSignal().aborted) return isLoss || confirmQuit();
    if (restartRequested) application.relaunch();
    return true;
  };
  const isQuitting = setupAsyncQuitGate({
    application,
    confirm: confirmQuit,
    quiesce: async () => {
      application.markAsEnding();
      await waitUntilPageCanClose(shell.channels, mainWindow.current());
      await mainWindow.destroy();
    },
    async cleanUp() {
      await cleanUp().catch((error) => console.error('[main] Not all services ended', error));
      await diagnostics.dispose();
    },
  });

  application.on('window-all-closed', () => {
    if (!isQuitting()) application.exit(1);
  });
  application.on('second-launch', mainWindow.focus);

  registerWireframePreviewScheme(shell.sessions);
  mainWindow.open();
  logStartupConfig({
    applicationFolder: application.applicationFolder,
    resourcesPath: application.resourcesFolder,
    appDisplayName: application.name,
    isPackagedApp,
    resolvedEnvPath,
    userDataPath,
  });
  const apiBaseUrl = resolveApiBaseUrl(env);
  const serviceLabel = `Cloud service${isLoopbackUrl(apiBaseUrl) ? ' on this computer' : ''}`;
  writeToLogAndTerminal(`Data folder: ${userDataPath}. ${serviceLabel}: ${redactUrl(apiBaseUrl)}`);
  const services = createApplicationServices(SERVICES, {
    shell,
    diagnostics,
    env,
    mainWindow,
    openingLinks: launchLinks,
    apiBaseUrl,
    scriptFolder,
    userDataPath,
    isPackagedApp,
    quitWithoutConfirmation,
    restart: () => {
      restartRequested = true;
      application.quit();
    },
  });
  isInstallingUpdate = services.updates.updater.isInstalling;
  isMovingChat = services.runtimeHandoff.hasUnsafeOperations;
  losesWords = () => services.keptTexts.wouldLoseUnsentText();
  cleanUp = () => closeApplicationServices(SERVICES, services, QUIT_ORDER);
  application.on('activate', () => {
    if (isQuitting()) return;
    if (mainWindow.current()) {
      mainWindow.focus();
    } else {
      mainWindow.open();
      mainWindow.load();
    }
  });
  if (!isDevelopmentRun(env)) {
    windows.serveInterface({
      folder: join(scriptFolder, '..', 'renderer'),
      contentSecurityPolicy: createContentSecurityPolicy(apiBaseUrl, env) ?? undefined,
      scripts: { [WINDOW_SETTINGS_PATH]: () => createScriptThatDefinesWindowSettings(env) },
    });
  }
  mainWindow.load();
}
