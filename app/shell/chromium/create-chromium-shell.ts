/*
 * Builds the parts of the desktop shell and connects them. One channel table is shared by the
 * windows, the guest pages and the returned shell, and one window session is used by the windows'
 * pages and exposed as `sessions.window`. The loopback server is passed to the windows as their
 * `road`, and it supplies the sources for the interface server. Window events flow back to
 * `application`, which in turn gets the function that closes both browsers.
 */
import { writeToLogAndTerminal } from '../../../base/node/start-script-messages';
import { ChannelTable } from '../channel-table';
import type { DesktopShell } from '../index';
import type { ShellSessions } from '../session';
import { createGuestPageService } from './guests/create-guest-service';
import { InterfaceServer } from './interface-server';
import { LoopbackServer } from './loopback-server';
import { createPageScriptReader } from './page-script';
import type { StartedChromium } from './start-chromium';
import { WindowSession } from './window-session';
import { ChromiumWindows } from './windows';

/** Creates the desktop shell, which uses the installed browser to show windows. */
export function createChromiumShell({
  application,
  browser,
  executable,
  system,
  scriptFolder,
}: StartedChromium): DesktopShell {
  const { dialogs, images, theme } = system;
  const channels = new ChannelTable();
  const server = new LoopbackServer();
  const windowSession = new WindowSession();
  const interfaceServer = new InterfaceServer(() => server.sources());
  const readPageScript = createPageScriptReader(scriptFolder);
  const guests = createGuestPageService({
    // These are functions, so both values are read when the guest service asks for them, not while
    // the shell is being created.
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
    road: server,
    readPageScript,
    // Refers to `windows` while that constant is still being assigned, so it must not be called
    // before the constructor has returned.
    onUnopened: (error) => {
      // Quits if the only window couldn't be opened, because the application would otherwise keep running invisibly.
      if (windows.count === 1) application.fail(error.message);
      else writeToLogAndTerminal(error.message, console.error);
    },
    onAllClosed: () => application.emit('window-all-closed'),
  });
  // Destroys the windows before their browser closes. The two browsers then close in parallel, and
  // the promise rejects if either fails to.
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
