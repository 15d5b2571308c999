import { withDeadline } from '../../../../base/common/deadline';
import type { Environment } from '../../../../base/common/setting-names';

const INSTALLATION_TIMEOUT_MS = 10_000;

/**
 * Returns a function that provides the environment for detecting sign-ins. At the first start of the application, it
 * waits for a limited time until the agents' programs are installed.
 */
export function createDetectionEnvironmentGetter(
  programInstallation: Promise<unknown>,
  getRuntimeEnvironment: () => Promise<Environment>,
  timeoutMs = INSTALLATION_TIMEOUT_MS,
): () => Promise<Environment> {
  let isInstalled = false;
  const installationEnd = programInstallation.then(() => {
    isInstalled = true;
  });
  // All calls share this wait. After a timeout, further calls fail immediately until the installation has ended.
  let limitedWait: Promise<void> | null = null;
  return async () => {
    const timeoutMessage = 'The coding agents are still being installed. Try again later.';
    limitedWait ??= withDeadline(() => installationEnd, timeoutMs, timeoutMessage);
    if (!isInstalled) await limitedWait;
    return getRuntimeEnvironment();
  };
}
