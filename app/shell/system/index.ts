/*
 * Combines the services that talk to the operating system into one object for the desktop shell.
 * The instance lock and the secrets are also kept in local variables, because `acquireLock` links
 * them: the secrets are opened only once this process holds the lock for the user-data folder.
 */
import type { SecondLaunch } from '../application';
import { createDialogService } from './dialogs';
import { createImageDecoder } from './images';
import { createInstanceLock } from './instance-lock';
import { isLinkSchemeHandler, registerLinkScheme } from './link-scheme';
import { createUrlAndFileOpener } from './opener';
import { createPowerMonitor } from './power-monitor';
import { createSecretEncryption } from './secrets';
import { waitForBrowserStart } from './startup-progress';
import { createThemeThatFollowsSystem } from './theme';
import { updates } from './updates';

/**
 * Creates the parts of the desktop shell that use the operating system directly, without the browser. Web addresses are
 * opened with `openInBrowser` if the system can't open them.
 */
export function createOsIntegration(
  onSecondLaunch: (launch: SecondLaunch) => void,
  openInFallbackBrowser: (url: string) => Promise<void>,
) {
  const lock = createInstanceLock(onSecondLaunch);
  const secrets = createSecretEncryption();
  return {
    dialogs: createDialogService(),
    opener: createUrlAndFileOpener(openInFallbackBrowser),
    secrets,
    images: createImageDecoder(),
    theme: createThemeThatFollowsSystem(),
    power: createPowerMonitor(),
    updates,
    registerLinkScheme,
    isLinkSchemeHandler,
    markAsEnding: lock.markAsEnding,

    async acquireLock(userDataFolder: string): Promise<boolean> {
      if (!(await lock.acquire(userDataFolder))) return false;
      // Not awaited, so the caller learns that it has the lock without waiting for the secrets to
      // open. A process that didn't get the lock returns earlier and never reaches this step.
      void secrets.open(userDataFolder, waitForBrowserStart());
      return true;
    },
  };
}
