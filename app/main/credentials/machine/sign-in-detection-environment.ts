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
  // The wait for the installation, which all calls share. After it has timed out, further calls fail immediately until
  // the programs are installed.
  let limitedWait: Promise<void> | null = null;
  return async () => {
    const timeoutMessage = 'The coding agents are still being installed. Try again later.';
    limitedWait ??= withDeadline(() => installationEnd, installationTimeoutMs, timeoutMessage);
    if (!isInstalled) await limitedWait;
    return getEnvironmentAfterInstallation();
  };
}
