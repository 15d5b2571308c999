import { createChromiumShell } from '../app/shell/chromium/create-chromium-shell';
import { startChromium } from '../app/shell/chromium/start-chromium';

interface ShellProgramFacts {
  name: string;
  /** The pages that its window shows. */
  interfaceFolder: string;
  userDataFolder: string;
  debuggingPort?: number | undefined;
}

/** The real shell, for a small program that is built into one script beside those for pages. */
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
