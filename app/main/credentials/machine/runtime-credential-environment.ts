import { withDeadline } from '../../../../base/common/deadline';
import type { Environment } from '../../../../base/common/setting-names';

const INSTALLATION_TIMEOUT_MS = 10_000;

/**
 * Creates a function that returns the environment for detecting sign-ins. When the application is first
 * started, the agents' programs may still be installing. All calls together wait for that only once, for a
 * limited time.
 */
export function createRuntimeCredentialEnvironment(
  providerSetup: Promise<unknown>,
  getRuntimeEnvironment: () => Promise<Environment>,
  patienceMs = INSTALLATION_TIMEOUT_MS,
): () => Promise<Environment> {
  let isSetUp = false;
  const setup = providerSetup.then(() => {
    isSetUp = true;
  });
  let installation: Promise<void> | null = null;
  return async () => {
    const timeoutMessage =
      'The programs of the coding agents are still being set up. Try again later.';
    installation ??= withDeadline(() => setup, patienceMs, timeoutMessage);
    if (!isSetUp) await installation;
    return getRuntimeEnvironment();
  };
}
