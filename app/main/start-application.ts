import { access, constants, mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type Environment, SETTING } from '../../base/common/setting-names';
import { reportCanceledQuitToParentProcess } from '../../base/node/start-script-messages';
import type { ShellStart } from '../shell';
import { resolveAppDisplayName } from './release-configuration';
import { collectLaunchLinks, type LaunchLinks } from './sign-in/launch-links';
import { loadStartupEnv } from './startup-environment';
import { getMainWindowOptions } from './window/main-window-options';
import { createWindowPositionStore, type WindowPositionStore } from './window/window-position';

export interface ApplicationStart {
  scriptFolder: string;
  env: Environment;
  /** Quits without asking the user, for the start script and other programs that control the application. */
  quitWithoutConfirmation: () => void;
  /** Returns a signal that aborts when `quitWithoutConfirmation` is called. */
  getForcedQuitSignal: () => AbortSignal;
  /** Must be called when the user has decided not to quit, so that the next request to quit starts anew. */
  onUserCanceledQuit: () => void;
  launchLinks: LaunchLinks;
  windowPositionStore: WindowPositionStore;
  /** The path of the settings file that was read. */
  resolvedEnvPath: string | null;
}

/**
 * Throws an error with a clear message if the folder isn't writable. Without this check, each service would fail in its
 * own way, and no window could be shown.
 */
async function requireWritable(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await access(folder, constants.W_OK);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    throw new Error(
      `Vostrel can’t write to ${folder} (${code}). Make this folder writable, then start Vostrel again.`,
    );
  }
}

/**
 * Opens the first window as early as possible, because this takes longer than the rest of the startup. Returns null if
 * this process must exit, for example because the application is already running.
 */
export async function startApplication(
  shellStart: ShellStart,
  scriptFolder: string,
  env: Environment = process.env,
  signals: Pick<NodeJS.Process, 'on'> = process,
): Promise<ApplicationStart | null> {
  const { application } = shellStart;
  const isPackagedApp = application.isPackaged;
  env[SETTING.packaged] = isPackagedApp ? '1' : '0';
  const resolvedEnvPath = loadStartupEnv({
    applicationFolder: application.applicationFolder,
    resourcesPath: application.resourcesFolder,
    dirname: scriptFolder,
    isPackaged: isPackagedApp,
    processEnv: env,
  });
  application.name = resolveAppDisplayName(isPackagedApp, env);
  const chosenUserDataPath = env[SETTING.userDataPath];
  const userDataPath = chosenUserDataPath
    ? resolve(chosenUserDataPath)
    : join(application.applicationDataFolder, application.name);
  application.userDataFolder = userDataPath;

  if (isPackagedApp && process.platform === 'darwin') {
    const { isUpdateBeingInstalled } = await import('./updates/update-journal');
    if (await isUpdateBeingInstalled(userDataPath)) {
      application.exit(0);
      return null;
    }
  }

  await requireWritable(userDataPath);

  // Collects links that the user opens during the startup, until a service can handle them.
  const openingLinks = collectLaunchLinks(application);
  const onlyHandsOver = env[SETTING.handOverOnly] === '1';
  if (onlyHandsOver) application.markAsEnding();
  // Everything below may write to the data folder, so only one process per data folder may continue.
  const isAlone = await application.acquireInstanceLock();
  if (!isAlone || onlyHandsOver) {
    if (isAlone) application.relaunch();
    application.exit(0);
    return null;
  }

  let unconfirmedQuit = new AbortController();
  const quitWithoutQuestion = () => {
    unconfirmedQuit.abort();
    application.quit();
  };
  signals.on('SIGTERM', quitWithoutQuestion);

  const windowPlace = createWindowPositionStore(() => join(userDataPath, 'window-place.json'));
  await application.whenReady();
  await shellStart.openFirstWindow(getMainWindowOptions(windowPlace, env));
  return {
    scriptFolder,
    env,
    quitWithoutConfirmation: quitWithoutQuestion,
    getForcedQuitSignal: () => unconfirmedQuit.signal,
    onUserCanceledQuit() {
      if (unconfirmedQuit.signal.aborted) reportCanceledQuitToParentProcess();
      unconfirmedQuit = new AbortController();
    },
    launchLinks: openingLinks,
    windowPositionStore: windowPlace,
    resolvedEnvPath,
  };
}
