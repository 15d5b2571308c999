import { event, request } from './channel';

export type ProviderRuntimePhase = 'Checking' | 'Downloading' | 'Installing' | 'Ready';

export interface ProviderRuntimeProgress {
  phase: ProviderRuntimePhase;
  /** Bytes of the runtime's archive. */
  received: number;
  total: number;
}

export type DesktopSetupPhase =
  'checking' | 'downloading' | 'installing' | 'starting' | 'retrying' | 'ready' | 'error';

/** How far this computer is on the way to running agents. */
export interface DesktopSetupStatus {
  phase: DesktopSetupPhase;
  /** A provider is absent until its first report of the current attempt. */
  providers: { claude?: ProviderRuntimeProgress; codex?: ProviderRuntimeProgress };
}

export const desktopSetupChannels = {
  getStatus: request<[], DesktopSetupStatus>('desktop-setup:get-status', 0),
  onStatus: event<DesktopSetupStatus>('desktop-setup:status'),
};
