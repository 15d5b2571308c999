import type { DesktopSetupStatus } from '../../shared/channels/desktop-setup';
import { desktopSetupChannels } from '../../shared/channels/desktop-setup';
import type { DesktopShell } from '../../shell';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

export interface DesktopSetup {
  /** A report of the provider runtimes' installation. */
  reportProviders(status: DesktopSetupStatus): void;
  providerRuntimesInstalled(): void;
  providerSetupFailed(error: unknown): void;
  /** Whether it worked or not: what agents lack from here on, the window tells beside the prompt. */
  backendTried(): void;
}

/**
 * How far this computer is on the way to running agents: the provider runtimes have to be
 * installed, and the link to the agent runtime has to have been tried.
 */
export function createDesktopSetup(
  channels: DesktopShell['channels'],
  getMainWindow: WindowGetter,
  isPackaged: boolean,
): DesktopSetup {
  let current: DesktopSetupStatus = { phase: isPackaged ? 'checking' : 'ready', providers: {} };
  let runtimesReady = !isPackaged;
  let isBackendTried = false;

  const setStatus = (status: DesktopSetupStatus) => {
    current = status;
    sendToRenderer(getMainWindow(), desktopSetupChannels.onStatus, status);
  };
  const finishIfReady = () => {
    if (runtimesReady && isBackendTried && current.phase !== 'ready') {
      setStatus({ ...current, phase: 'ready' });
    }
  };

  channels.handle(desktopSetupChannels.getStatus, () => current);

  return {
    reportProviders: setStatus,
    providerRuntimesInstalled() {
      runtimesReady = true;
      finishIfReady();
    },
    providerSetupFailed(error) {
      console.error('[provider-setup] Setup stopped:', error);
      setStatus({ ...current, phase: 'error' });
    },
    backendTried() {
      isBackendTried = true;
      finishIfReady();
    },
  };
}
