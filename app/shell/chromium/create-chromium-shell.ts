import { join } from 'node:path';
import { tellStarter } from '../../../base/node/tell-starter';
import { ChannelTable } from '../channel-table';
import type { DesktopShell } from '../index';
import type { ShellSessions } from '../session';
import { createSystemServices } from '../system/index';
import { type ApplicationFacts, ChromiumApplication } from './application';
import { ByteRoad } from './byte-road';
import { findBrowser } from './find-browser';
import { createGuestService } from './guests/create-guest-service';
import { InterfaceServer } from './interface-server';
import { rememberTheme } from './remembered-theme';
import { WindowBrowser } from './window-browser';
import { WindowSession } from './window-session';
import { ChromiumWindows } from './windows';

export interface ChromiumShellOptions extends ApplicationFacts {
  /** Without a visible window; by itself where there is no display. */
  isHeadless?: boolean;
  /** For tests alone: the port through which they drive the window; 0 takes a free one. */
  debuggingPort?: number;
}

const hasDisplay = ({ DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv) =>
  process.platform !== 'linux' || Boolean(DISPLAY || WAYLAND_DISPLAY);

/** The desktop shell on the installed browser. */
export function createChromiumShell(options: ChromiumShellOptions): DesktopShell {
  const isHeadless = options.isHeadless ?? !hasDisplay(process.env);
  const executable = findBrowser();
  const channels = new ChannelTable();
  const { acquireLock, makeWay, registerLinkScheme, isLinkSchemeHandler, ...system } =
    createSystemServices((launch) => application.emit('second-launch', launch));
  const { dialogs, displays, images, theme } = system;
  const road = new ByteRoad();

  const windowSession = new WindowSession();
  const interfaceServer = new InterfaceServer(() => road.sources());
  const restoreTheme = rememberTheme(theme, () => join(application.userDataFolder, 'theme'));
  const browser = new WindowBrowser({
    executable: () => executable,
    profileFolder: () => join(application.userDataFolder, 'window'),
    applicationName: () => application.name,
    isHeadless,
    theme: async () => {
      await restoreTheme();
      return theme.prefersDark() ? 'dark' : theme.source;
    },
    resourcesFolder: options.resourcesFolder,
    debuggingPort: options.debuggingPort,
  });
  const guests = createGuestService({
    browserExecutable: () => executable,
    userDataFolder: () => application.userDataFolder,
    channels,
    images,
    theme,
    dialogs,
  });
  const windows = new ChromiumWindows({
    browser,
    page: { images, channels, interfaceServer, windowSession },
    theme,
    displays,
    guests,
    interfaceServer,
    road,
    onUnopened: (error) => {
      tellStarter(error.message, console.error);
      // Without any other window nobody could even be asked whether to quit.
      if (windows.count === 1) application.exit(1);
    },
    onAllClosed: () => application.emit('window-all-closed'),
  });
  const application = new ChromiumApplication(options, {
    acquireLock,
    makeWay,
    registerLinkScheme,
    isLinkSchemeHandler,
    prepare: async () => {
      await executable;
      if (!hasDisplay(process.env))
        tellStarter('There is no display: running without a visible window.');
    },
    close: async () => {
      windows.destroyAll();
      await Promise.all([browser.close(), guests.close()]);
    },
  });
  const sessions: ShellSessions = {
    window: windowSession,
    fromPartition: (partition) => guests.fromPartition(partition),
    erase: (partition) => guests.erase(partition),
    declareScheme: (scheme) => guests.declareScheme(scheme),
  };

  return { ...system, application, windows, channels, sessions };
}
