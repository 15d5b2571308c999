import { withDeadline } from '../../../../base/common/deadline';
import type { Environment } from '../../../../base/common/setting-names';

const INSTALLATION_TIMEOUT_MS = 10_000;

/**
 * Creates a function that returns the environment variables for Claude Code and Codex. While these programs are being
 * installed, the function waits for a limited time.
 */
export function createAgentEnvironmentGetter(
  agentInstallation: Promise<unknown>,
  getEnvironmentAfterInstallation: () => Promise<Environment>,
  installationTimeoutMs = INSTALLATION_TIMEOUT_MS,
): () => Promise<Environment> {
  let isInstalled = false;
  const installationEnd = agentInstallation.then(() => {
    isInstalled = true;
  });
  // All calls wait together for the agents' programs to be installed. Once this wait has timed out, further calls fail
  // immediately until the installation has finished.
  let limitedWait: Promise<void> | null = null;
  return async () => {
    const timeoutMessage = 'The coding agents are still being installed. Try again later.';
    limitedWait ??= withDeadline(() => installationEnd, installationTimeoutMs, timeoutMessage);
    if (!isInstalled) await limitedWait;
    return getEnvironmentAfterInstallation();
  };
}
