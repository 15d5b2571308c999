import { withDeadline } from '../../../../base/common/deadline';
import type { Environment } from '../../../../base/common/setting-names';

const PATIENCE_MS = 10_000;

/**
 * The environment in which the agents' programs are asked for their sign-ins. At a first start they may
 * still be on their way to this computer: all callers together wait for them only once, and not for long.
 */
export function createRuntimeCredentialEnvironment(
  providerSetup: Promise<unknown>,
  getRuntimeEnvironment: () => Promise<Environment>,
  patienceMs = PATIENCE_MS,
): () => Promise<Environment> {
  let isSetUp = false;
  const setup = providerSetup.then(() => {
    isSetUp = true;
  });
  let patience: Promise<void> | null = null;
  return async () => {
    const late = 'The programs of the coding agents are still being set up. Try again later.';
    patience ??= withDeadline(() => setup, patienceMs, late);
    if (!isSetUp) await patience;
    return getRuntimeEnvironment();
  };
}
