import { createChromiumShell } from '../app/shell/chromium/create-chromium-shell';
import { startChromium } from '../app/shell/chromium/start-chromium';

interface ShellProgramFacts {
  name: string;
  /** The folder with the pages that the window displays. */
  interfaceFolder: string;
  userDataFolder: string;
  debuggingPort?: number | undefined;
}

/**
 * Opens the application's desktop shell for a small test program. The program must be bundled into the same folder as
 * the scripts for its pages.
 */
export function openShell({
  name,
  interfaceFolder,
  userDataFolder,
  debuggingPort,
}: ShellProgramFacts) {
  const shell = createChromiumShell(
    startChromium({
      isPackaged: false,
      version: '1.0.0',
      scriptFolder: import.meta.dirname,
      applicationFolder: interfaceFolder,
      resourcesFolder: interfaceFolder,
      debuggingPort,
    }),
  );
  shell.application.name = name;
  shell.application.userDataFolder = userDataFolder;
  return shell;
}
