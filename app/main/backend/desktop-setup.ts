import type { DesktopSetupStatus } from '../../shared/channels/desktop-setup';
import { desktopSetupChannels } from '../../shared/channels/desktop-setup';
import type { DesktopShell } from '../../shell';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

export interface DesktopSetup {
  /** A report of the provider runtimes' installation. */
  reportProviders(status: DesktopSetupStatus): void;
  providerRuntimesInstalled(): void;
  providerSetupFailed(error: unknown): void;
  backendInitialized(): void;
  backendFailed(): void;
}

/**
 * How far this computer is on the way to running agents: the provider runtimes have to be
 * installed, and the agent runtime has to have started once.
 */
export function createDesktopSetup(
  channels: DesktopShell['channels'],
  getMainWindow: WindowGetter,
  isPackaged: boolean,
): DesktopSetup {
  let current: DesktopSetupStatus = { phase: isPackaged ? 'checking' : 'ready', providers: {} };
  let runtimesReady = !isPackaged;
  let backendReady = false;
  let backendHasFailed = false;

  const setStatus = (status: DesktopSetupStatus) => {
    current = status;
    sendToRenderer(getMainWindow(), desktopSetupChannels.onStatus, status);
  };
  const finishIfReady = () => {
    if (runtimesReady && backendReady && current.phase !== 'ready') {
      setStatus({ ...current, phase: 'ready' });
    }
  };

  channels.handle(desktopSetupChannels.getStatus, () => current);

  return {
    reportProviders(status) {
      // The user must go on seeing that the agents cannot run.
      if (!backendHasFailed) setStatus(status);
    },
    providerRuntimesInstalled() {
      runtimesReady = true;
      finishIfReady();
    },
    providerSetupFailed(error) {
      console.error('[provider-setup] Setup stopped:', error);
      setStatus({ ...current, phase: 'error' });
    },
    backendInitialized() {
      backendReady = true;
      finishIfReady();
    },
    backendFailed() {
      backendHasFailed = true;
      setStatus({ ...current, phase: 'error' });
    },
  };
}
