import { event, request } from './channel';

export type ProviderRuntimePhase = 'Checking' | 'Downloading' | 'Installing' | 'Ready';

export interface ProviderRuntimeProgress {
  phase: ProviderRuntimePhase;
  /** The downloaded bytes of the runtime's archive, out of `total`. */
  received: number;
  total: number;
}

export type DesktopSetupPhase =
  'checking' | 'downloading' | 'installing' | 'starting' | 'retrying' | 'ready' | 'error';

/** The progress of setting up this computer for agents. */
export interface DesktopSetupStatus {
  phase: DesktopSetupPhase;
  /** The progress of each provider's runtime. Absent until it has reported progress in the current attempt. */
  providers: { claude?: ProviderRuntimeProgress; codex?: ProviderRuntimeProgress };
}

export const desktopSetupChannels = {
  getStatus: request<[], DesktopSetupStatus>('desktop-setup:get-status', 0),
  onStatus: event<DesktopSetupStatus>('desktop-setup:status'),
};
