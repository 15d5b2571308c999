import { join, resolve } from 'node:path';
import { type Environment, isDevelopmentRun, SETTING } from '../../base/common/setting-names';
import { tellStarter } from '../../base/node/tell-starter';
import { WINDOW_SETTINGS_PATH, windowSettingsScript } from '../shared/window-settings';
import type { DesktopShell } from '../shell';
import { contentSecurityPolicy } from './content-security-policy';
import { DiagnosticsHarness } from './diagnostics/diagnostics-harness';
import { setupAsyncQuitGate } from './quit-gate';
import { redactUrl, resolveApiBaseUrl, resolveAppDisplayName } from './release-configuration';
import { collectOpeningLinks } from './sign-in/opening-links';
import { loadStartupEnv, logStartupConfig } from './startup-environment';
import { sayFarewell } from './window/farewell';
import { createMainWindow } from './window/main-window';
import { showQuitConfirmation } from './window/quit-confirmation';
import { registerWireframePreviewScheme } from './wireframes/wireframe-scheme';

/**
 * The application's one beginning: it settles name and folders, makes sure that it is alone on
 * them, opens the window, builds the services, and brings the interface into the window.
 */
export async function startApplication(
  shell: DesktopShell,
  scriptFolder: string,
  env: Environment = process.env,
  signals: Pick<NodeJS.Process, 'on'> = process,
): Promise<void> {
  const { application, windows } = shell;
  const isPackagedApp = application.isPackaged;
  env[SETTING.packaged] = isPackagedApp ? '1' : '0';
  const resolvedEnvPath = loadStartupEnv({
    applicationFolder: application.applicationFolder,
    resourcesPath: application.resourcesFolder,
    dirname: scriptFolder,
    isPackaged: isPackagedApp,
    processEnv: env,
  });
  const appDisplayName = resolveAppDisplayName(isPackagedApp, env);
  const chosenUserDataPath = env[SETTING.userDataPath];
  const userDataPath = chosenUserDataPath
    ? resolve(chosenUserDataPath)
    : join(application.applicationDataFolder, appDisplayName);
  application.name = appDisplayName;
  application.userDataFolder = userDataPath;

  if (isPackagedApp && process.platform === 'darwin') {
    const { mustMakeWayForInstall } = await import('./updates/update-journal');
    if (await mustMakeWayForInstall(userDataPath)) {
      application.exit(0);
      return;
    }
  }

  // A start that this one keeps out hands its link over long before there is a service for it.
  const openingLinks = collectOpeningLinks(application);
  const onlyHandsOver = env[SETTING.handOverOnly] === '1';
  // Other starts must give their links to somebody who stays.
  if (onlyHandsOver) application.makeWay();
  // Everything after this line may write into the folder, so only one process gets past it.
  const isAlone = await application.acquireInstanceLock();
  if (!isAlone || onlyHandsOver) {
    if (isAlone) application.relaunch();
    application.exit(0);
    return;
  }
  const diagnostics = new DiagnosticsHarness(join(userDataPath, 'diagnostics'));
  diagnostics.registerIpcHandlers(shell.channels);
  let restartRequested = false;
  const headlessShutdown = new AbortController();
  const mainWindow = createMainWindow(shell, scriptFolder, env, diagnostics.attachWindow);
  let cleanUp = async () => {};
  let isInstallingUpdate = () => false;
  let isMovingChat = () => false;

  /** For those who cannot answer a question: the start script, and programs that drive us. */
  const quitWithoutQuestion = () => {
    headlessShutdown.abort();
    application.quit();
  };
  signals.on('SIGTERM', quitWithoutQuestion);

  const confirmQuit = async () => {
    const { signal } = headlessShutdown;
    if (signal.aborted || isInstallingUpdate()) return true;
    const isConfirmed = await showQuitConfirmation(
      windows,
      mainWindow.current(),
      { restart: restartRequested, unsafeHandoff: isMovingChat() },
      signal,
    );
    if (signal.aborted) return true;
    if (isConfirmed && restartRequested) application.relaunch();
    if (!isConfirmed) restartRequested = false;
    return isConfirmed;
  };
  const isQuitting = setupAsyncQuitGate({
    application,
    confirm: confirmQuit,
    quiesce: async () => {
      application.makeWay();
      await sayFarewell(shell.channels, mainWindow.current());
      await mainWindow.destroy();
    },
    async cleanUp() {
      await cleanUp().catch((error) => console.error('[main] Not all services ended', error));
      await diagnostics.dispose();
    },
  });

  application.on('window-all-closed', () => {
    // Closing a window asks to quit first. One that went unasked could not be shown, and neither
    // could a question.
    if (!isQuitting()) application.exit(1);
  });
  application.on('second-launch', mainWindow.focus);

  registerWireframePreviewScheme(shell.sessions);
  await application.whenReady();
  if (isQuitting()) return;
  // The browser needs longest of all: it starts while the services are read and built, not after.
  await mainWindow.open();
  logStartupConfig({
    applicationFolder: application.applicationFolder,
    resourcesPath: application.resourcesFolder,
    appDisplayName,
    isPackagedApp,
    resolvedEnvPath,
    userDataPath,
  });
  const apiBaseUrl = resolveApiBaseUrl(env);
  tellStarter(`Vostrel runs in ${userDataPath} with the cloud service at ${redactUrl(apiBaseUrl)}`);
  const { closeServices, createServices, QUIT_ORDER, SERVICES } = await import('./services');
  const services = createServices(SERVICES, {
    shell,
    diagnostics,
    env,
    mainWindow,
    openingLinks,
    apiBaseUrl,
    scriptFolder,
    userDataPath,
    isPackagedApp,
    quitWithoutQuestion,
    restart: () => {
      restartRequested = true;
      application.quit();
    },
  });
  isInstallingUpdate = services.updates.updater.isInstalling;
  isMovingChat = services.runtimeHandoff.hasUnsafeOperations;
  cleanUp = () => closeServices(SERVICES, services, QUIT_ORDER);
  application.on('activate', () => {
    if (isQuitting()) return;
    if (mainWindow.current()) {
      mainWindow.focus();
    } else {
      void mainWindow.open();
      mainWindow.load();
    }
  });
  if (!isDevelopmentRun(env)) {
    windows.serveInterface({
      folder: join(scriptFolder, '..', 'renderer'),
      contentSecurityPolicy: contentSecurityPolicy(apiBaseUrl, env) ?? undefined,
      scripts: { [WINDOW_SETTINGS_PATH]: () => windowSettingsScript(env) },
    });
  }
  mainWindow.load();
}
