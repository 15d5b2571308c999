import { join } from 'node:path';
import {
  DEV_SERVER_FALLBACK,
  type Environment,
  isDevelopmentRun,
  SETTING,
} from '../../../base/common/setting-names';
import { writeToLogAndTerminal } from '../../../base/node/start-script-messages';
import { GUEST_WORLD_ID } from '../../features/browser-workspace/contract/page-tools';
import type { DesktopShell, ShellWindow } from '../../shell';
import {
  getWindowOptionsForUxReview,
  isBlankStartPageRequestedByTest,
  isStdinControlEnabled,
} from '../development/switches';
import { resolveReleaseChannel } from '../release-configuration';
import { setupCloseTabShortcut } from './close-tab-shortcut';
import { getMainWindowOptions } from './main-window-options';
import { type GuestPageManager, setupMainWindowNavigationGuards } from './navigation-guards';
import { setupRendererRecovery } from './renderer-recovery';
import { setupWindowControlIpc } from './window-controls';
import type { WindowPositionStore } from './window-position';

export interface MainWindow {
  current(): ShellWindow | null;
  open(): void;
  /** Loads the interface into the open window. */
  load(): void;
  /**
   * Sets the manager of guest pages, which are web pages embedded in the window. Until this is called, no guest pages
   * can be shown. The manager doesn't exist yet when the window opens.
   */
  setGuestPageManager(keeper: GuestPageManager): void;
  /** Brings the window to the front, if there is one. */
  focus(): void;
  /** Closes the window without asking its page, and saves its position. */
  destroy(): Promise<void>;
}

/** Creates and manages the application's only window, and restricts what its page may do. */
export function createMainWindow(
  shell: DesktopShell,
  scriptFolder: string,
  positionStore: WindowPositionStore,
  env: Environment = process.env,
  onCreated: (window: ShellWindow) => void = () => {},
): MainWindow {
  const { application, windows } = shell;
  let current: ShellWindow | null = null;
  let guestKeeper: GuestPageManager | null = null;
  let removeControls = () => {};

  const focus = () => {
    if (!current || current.isDestroyed()) return;
    if (current.isMinimized()) current.restore();
    if (!current.isVisible()) current.show();
    current.focus();
  };

  const icon = () => {
    const folder = application.isPackaged
      ? application.resourcesFolder
      : application.applicationFolder;
    const isStaging = resolveReleaseChannel(env) === 'staging';
    return join(folder, 'build', isStaging ? 'icon-staging.png' : 'icon.png');
  };

  const address = () => {
    if (!isDevelopmentRun(env)) return windows.interfaceUrl;
    if (isBlankStartPageRequestedByTest(env)) return 'about:blank';
    return env[SETTING.developmentServerUrl] || DEV_SERVER_FALLBACK;
  };

  const open = () => {
    const review = getWindowOptionsForUxReview(env);
    const window = windows.create({
      ...getMainWindowOptions(positionStore, env),
      icon: icon(),
      bridgeScript: join(scriptFolder, 'bridge.js'),
      allowsGuests: true,
      guestScript: { path: join(scriptFolder, 'browser-guest.js'), world: GUEST_WORLD_ID },
    });
    current = window;
    onCreated(window);
    if (!review) positionStore.follow(window);

    // Removes the IPC handlers of the previous window, because they would conflict with those of the new one.
    removeControls();
    removeControls = setupWindowControlIpc(shell, () => current);
    setupMainWindowNavigationGuards({ shell, window, guestKeeper: () => guestKeeper });
    setupRendererRecovery(window);
    const removeShortcut = setupCloseTabShortcut(window);

    window.on('close-requested', (request) => {
      request.preventDefault();
      application.quit();
    });
    window.on('closed', () => {
      removeShortcut();
      if (current === window) current = null;
    });
    window.on('ready-to-show', () => {
      if (!isStdinControlEnabled(application, env)) focus();
    });
  };

  const load = () => {
    current?.contents.load(address()).then(
      () => writeToLogAndTerminal('Vostrel is ready.'),
      // Ignores the error here: if the interface can't be loaded, the user gets a page with a restart button.
      () => {},
    );
    if (isDevelopmentRun(env) && env[SETTING.developerTools] === 'true') {
      current?.contents.openDeveloperTools();
    }
  };

  return {
    current: () => current,
    open,
    load,
    setGuestPageManager(keeper) {
      guestKeeper = keeper;
    },
    focus,
    destroy() {
      const window = current;
      current = null;
      if (window && !window.isDestroyed()) window.destroy();
      return positionStore.saved();
    },
  };
}
