import { join } from 'node:path';
import { setupApplicationIpc } from './application-channels';
import { createDesktopSetup } from './desktop-setup';
import { setupMockedE2eRuntimeIpc } from './development/mocked-runtime';
import type { QuitStep } from './quit-sequence';
import type { Services, StartupContext, StartupEntry } from './services';
import { createMainWindow } from './window/main-window';

/** What the application is made of, in the order in which it is built. */
export const STARTUP_SERVICES: readonly StartupEntry[] = [
  {
    name: 'mainWindow',
    create: ({ shell, scriptFolder }) => createMainWindow(shell, join(scriptFolder, 'bridge.js')),
  },
  {
    name: 'desktopSetup',
    create: ({ shell, services, isPackagedApp }) =>
      createDesktopSetup(shell.channels, services.mainWindow.current, isPackagedApp),
  },
];

/** Registered after the services, whose channels some of these take over. */
export function setupApplicationChannels(
  { shell, services }: Pick<StartupContext, 'shell' | 'services'>,
  requestRestart: () => void,
): void {
  setupMockedE2eRuntimeIpc(shell.channels, services.mainWindow.current);
  setupApplicationIpc(shell, services.mainWindow.current, requestRestart);
}

/** What ends before the process does, in this order. */
export function quitSteps(_services: Services): QuitStep[] {
  return [];
}
