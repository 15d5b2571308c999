import type { SecondLaunch } from '../application';
import { createDialogService } from './dialogs';
import { createImageDecoder } from './images';
import { createInstanceLock } from './instance-lock';
import { isLinkSchemeHandler, registerLinkScheme } from './link-scheme';
import { createSystemOpener } from './opener';
import { createPowerMonitor } from './power-monitor';
import { createSecretEncryption } from './secrets';
import { waitForBrowserStart } from './startup-progress';
import { createSystemTheme } from './theme';
import { updates } from './updates';

/**
 * Creates the parts of the desktop shell that use the operating system directly, without the browser. Web addresses are
 * opened with `openInBrowser` if the system can't open them.
 */
export function createSystemServices(
  onSecondLaunch: (launch: SecondLaunch) => void,
  openInBrowser: (url: string) => Promise<void>,
) {
  const lock = createInstanceLock(onSecondLaunch);
  const secrets = createSecretEncryption();
  return {
    dialogs: createDialogService(),
    opener: createSystemOpener(openInBrowser),
    secrets,
    images: createImageDecoder(),
    theme: createSystemTheme(),
    power: createPowerMonitor(),
    updates,
    registerLinkScheme,
    isLinkSchemeHandler,
    markAsEnding: lock.markAsEnding,

    async acquireLock(userDataFolder: string): Promise<boolean> {
      if (!(await lock.acquire(userDataFolder))) return false;
      void secrets.open(userDataFolder, waitForBrowserStart());
      return true;
    },
  };
}
