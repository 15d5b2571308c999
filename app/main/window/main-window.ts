import { join } from 'node:path';
import {
  DEV_SERVER_FALLBACK,
  type Environment,
  isDevelopmentRun,
  SETTING,
} from '../../../base/common/setting-names';
import { tellStarter } from '../../../base/node/tell-starter';
import { GUEST_WORLD } from '../../features/browser-workspace/contract/page-tools';
import type { DesktopShell, ShellWindow } from '../../shell';
import {
  bootstrapsBlankPage,
  isHeadlessControlEnabled,
  reviewWindow,
} from '../development/switches';
import { resolveReleaseChannel } from '../release-configuration';
import { setupCloseTabShortcut } from './close-tab-shortcut';
import { mainWindowFrame } from './main-window-frame';
import { type GuestKeeper, setupMainWindowNavigationGuards } from './navigation-guards';
import { setupRendererRecovery } from './renderer-recovery';
import { setupWindowControlIpc } from './window-controls';
import type { WindowPlace } from './window-place';

export interface MainWindow {
  current(): ShellWindow | null;
  /** Shows an empty window, which takes its time. */
  open(): void;
  /** Brings the interface into the open window. */
  load(): void;
  /** Lets the window's page hold guests. The window opens before there is anybody to keep them. */
  keepGuests(keeper: GuestKeeper): void;
  /** Brings the window forward; does nothing without one. */
  focus(): void;
  /** Takes the window away without asking it, and notes where it was. */
  destroy(): Promise<void>;
}

/** The application's one window, and the policies around its page. */
export function createMainWindow(
  shell: DesktopShell,
  scriptFolder: string,
  place: WindowPlace,
  env: Environment = process.env,
  onCreated: (window: ShellWindow) => void = () => {},
): MainWindow {
  const { application, windows } = shell;
  let current: ShellWindow | null = null;
  let guestKeeper: GuestKeeper | null = null;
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
    if (bootstrapsBlankPage(env)) return 'about:blank';
    return env[SETTING.developmentServerUrl] || DEV_SERVER_FALLBACK;
  };

  const open = () => {
    const review = reviewWindow(env);
    const window = windows.create({
      ...mainWindowFrame(place, env),
      icon: icon(),
      bridgeScript: join(scriptFolder, 'bridge.js'),
      allowsGuests: true,
      guestScript: { path: join(scriptFolder, 'browser-guest.js'), world: GUEST_WORLD },
    });
    current = window;
    onCreated(window);
    if (!review) place.follow(window);

    // A window made anew takes the channels over from the one before.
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
      if (!isHeadlessControlEnabled(application, env)) focus();
    });
  };

  const load = () => {
    current?.contents.load(address()).then(
      () => tellStarter('Vostrel is ready.'),
      // The recovery page answers a load that fails.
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
    keepGuests(keeper) {
      guestKeeper = keeper;
    },
    focus,
    destroy() {
      const window = current;
      current = null;
      if (window && !window.isDestroyed()) window.destroy();
      return place.saved();
    },
  };
}
