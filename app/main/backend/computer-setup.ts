import type { DesktopSetupStatus } from '../../shared/channels/desktop-setup';
import { desktopSetupChannels } from '../../shared/channels/desktop-setup';
import type { DesktopShell } from '../../shell';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

export interface AgentInstallationTracker {
  /** Reports the progress of installing the provider runtimes. */
  reportProviders(status: DesktopSetupStatus): void;
  providerRuntimesInstalled(): void;
  providerSetupFailed(error: unknown): void;
  firstConnectionAttemptEnded(): void;
}

/**
 * Tracks the setup of this computer. It is complete once the provider runtimes are installed and the first
 * attempt to connect to the agent runtime has ended.
 */
export function createAgentInstallationTracker(
  channels: DesktopShell['channels'],
  getMainWindow: WindowGetter,
  isPackagedApp: boolean,
): AgentInstallationTracker {
  let current: DesktopSetupStatus = { phase: isPackagedApp ? 'checking' : 'ready', providers: {} };
  let areRuntimesInstalled = !isPackagedApp;
  let hasTriedToConnect = false;

  const setStatus = (status: DesktopSetupStatus) => {
    current = status;
    sendToRenderer(getMainWindow(), desktopSetupChannels.onStatus, status);
  };
  const finishIfReady = () => {
    if (areRuntimesInstalled && hasTriedToConnect && current.phase !== 'ready') {
      setStatus({ ...current, phase: 'ready' });
    }
  };

  channels.handle(desktopSetupChannels.getStatus, () => current);

  return {
    reportProviders: setStatus,
    providerRuntimesInstalled() {
      areRuntimesInstalled = true;
      finishIfReady();
    },
    providerSetupFailed(error) {
      console.error('[provider-setup] Setup stopped:', error);
      setStatus({ ...current, phase: 'error' });
    },
    firstConnectionAttemptEnded() {
      hasTriedToConnect = true;
      finishIfReady();
    },
  };
}
