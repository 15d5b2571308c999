import { withDeadline } from '../../../../base/common/deadline';
import type { Environment } from '../../../../base/common/setting-names';

const INSTALLATION_TIMEOUT_MS = 10_000;

/**
 * Returns a function that provides the environment for detecting sign-ins. At the first start of the application, it
 * waits for a limited time until the agents' programs are installed.
 */
export function delayEnvironmentUntilInstalled(
  programInstallation: Promise<unknown>,
  getRuntimeEnvironment: () => Promise<Environment>,
  timeoutMs = INSTALLATION_TIMEOUT_MS,
): () => Promise<Environment> {
  let isSetUp = false;
  const setup = programInstallation.then(() => {
    isSetUp = true;
  });
  let installation: Promise<void> | null = null;
  return async () => {
    const timeoutMessage = 'The coding agents are still being installed. Try again later.';
    installation ??= withDeadline(() => setup, timeoutMs, timeoutMessage);
    if (!isSetUp) await installation;
    return getRuntimeEnvironment();
  };
}
