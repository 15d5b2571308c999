import { createEventChannel, createRequestChannel } from './channel';

export type ProviderRuntimePhase = 'Checking' | 'Downloading' | 'Installing' | 'Ready';

export interface ProviderRuntimeProgress {
  phase: ProviderRuntimePhase;
  /** How many bytes of the program's archive have been downloaded. `total` is the size of the archive. */
  received: number;
  total: number;
}

export type DesktopSetupPhase =
  'checking' | 'downloading' | 'installing' | 'starting' | 'retrying' | 'ready' | 'error';

/** The progress of setting up this computer for agents. */
export interface DesktopSetupStatus {
  phase: DesktopSetupPhase;
  /**
   * The progress of installing the program of each provider. Absent until the current attempt has reported any
   * progress.
   */
  providers: { claude?: ProviderRuntimeProgress; codex?: ProviderRuntimeProgress };
}

export const desktopSetupChannels = {
  getStatus: createRequestChannel<[], DesktopSetupStatus>('desktop-setup:get-status', 0),
  onStatus: createEventChannel<DesktopSetupStatus>('desktop-setup:status'),
};
