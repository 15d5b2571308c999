import { access, constants, mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type Environment, SETTING } from '../../base/common/setting-names';
import { tellStarterOfStay } from '../../base/node/tell-starter';
import type { ShellStart } from '../shell';
import { resolveAppDisplayName } from './release-configuration';
import { collectOpeningLinks, type OpeningLinks } from './sign-in/opening-links';
import { loadStartupEnv } from './startup-environment';
import { mainWindowFrame } from './window/main-window-frame';
import { keepWindowPlace, type WindowPlace } from './window/window-place';

export interface ApplicationStart {
  scriptFolder: string;
  env: Environment;
  /** For those who cannot answer a question: the start script, and programs that drive us. */
  quitWithoutQuestion: () => void;
  /** Aborted once that was asked. */
  unquestioned: () => AbortSignal;
  /** The user stays all the same: the next wish to quit is a new one. */
  stay: () => void;
  openingLinks: OpeningLinks;
  windowPlace: WindowPlace;
  /** The settings file that was read. */
  resolvedEnvPath: string | null;
}

/** Each service would fail in its own way, and the browser without a window. */
async function requireWritable(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await access(folder, constants.W_OK);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    throw new Error(
      `${folder} can’t be written to (${code}). Make that possible, then start again.`,
    );
  }
}

/**
 * The application's one beginning: it settles name and folders, makes sure that it is alone on
 * them, and starts the program that shows the window. That needs longest of all, so whatever it can
 * do without is left to `runApplication`. Answers null when this process shall not stay.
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
    const { mustMakeWayForInstall } = await import('./updates/update-journal');
    if (await mustMakeWayForInstall(userDataPath)) {
      application.exit(0);
      return null;
    }
  }

  await requireWritable(userDataPath);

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
    return null;
  }

  let headlessShutdown = new AbortController();
  const quitWithoutQuestion = () => {
    headlessShutdown.abort();
    application.quit();
  };
  signals.on('SIGTERM', quitWithoutQuestion);

  const windowPlace = keepWindowPlace(() => join(userDataPath, 'window-place.json'));
  await application.whenReady();
  await shellStart.openFirstWindow(mainWindowFrame(windowPlace, env));
  return {
    scriptFolder,
    env,
    quitWithoutQuestion,
    unquestioned: () => headlessShutdown.signal,
    stay() {
      if (headlessShutdown.signal.aborted) tellStarterOfStay();
      headlessShutdown = new AbortController();
    },
    openingLinks,
    windowPlace,
    resolvedEnvPath,
  };
}
