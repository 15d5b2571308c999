import { tellStarter } from '../../../base/node/tell-starter';
import { ChannelTable } from '../channel-table';
import type { DesktopShell } from '../index';
import type { ShellSessions } from '../session';
import { ByteRoad } from './byte-road';
import { createGuestService } from './guests/create-guest-service';
import { InterfaceServer } from './interface-server';
import { pageScriptsBeside } from './page-script';
import type { StartedChromium } from './start-chromium';
import { WindowSession } from './window-session';
import { ChromiumWindows } from './windows';

/** The desktop shell on the installed browser. */
export function createChromiumShell({
  application,
  browser,
  executable,
  system,
  scriptFolder,
}: StartedChromium): DesktopShell {
  const { dialogs, images, theme } = system;
  const channels = new ChannelTable();
  const road = new ByteRoad();
  const windowSession = new WindowSession();
  const interfaceServer = new InterfaceServer(() => road.sources());
  const readPageScript = pageScriptsBeside(scriptFolder);
  const guests = createGuestService({
    browserExecutable: () => executable,
    userDataFolder: () => application.userDataFolder,
    channels,
    images,
    theme,
    dialogs,
    readPageScript,
  });
  const windows = new ChromiumWindows({
    browser,
    page: { images, channels, interfaceServer, windowSession },
    theme,
    guests,
    interfaceServer,
    road,
    readPageScript,
    onUnopened: (error) => {
      // Without any other window nobody could even be asked whether to quit.
      if (windows.count === 1) application.fail(error.message);
      else tellStarter(error.message, console.error);
    },
    onAllClosed: () => application.emit('window-all-closed'),
  });
  application.closeBrowsers = async () => {
    windows.destroyAll();
    await Promise.all([browser.close(), guests.close()]);
  };
  const sessions: ShellSessions = {
    window: windowSession,
    fromPartition: (partition) => guests.fromPartition(partition),
    erase: (partition) => guests.erase(partition),
    declareScheme: (scheme) => guests.declareScheme(scheme),
  };

  return { ...system, application, windows, channels, sessions };
}
