/*
 * Defines the updater's state and the channels for reading and advancing it. getState returns a
 * full AppUpdateState and onStateChanged delivers the same type, so a listener can replace its
 * copy instead of merging fields.
 */
import { createEventChannel, createRequestChannel } from './channel';

export type AppUpdateStatus =
  | 'disabled'
  | 'idle'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'installing'
  | 'up-to-date'
  | 'retrying'
  | 'attention';

export interface AppUpdateError {
  code: string;
  message: string;
  /** Whether a later attempt may succeed without any action by the user. */
  recoverable: boolean;
}

export interface AppUpdateProgress {
  percent: number;
  bytesPerSecond: number;
  transferred: number;
  total: number;
}

export interface AppUpdateState {
  status: AppUpdateStatus;
  supported: boolean;
  currentVersion: string;
  message: string;
  availableVersion: string | null;
  downloadedVersion: string | null;
  progress: AppUpdateProgress | null;
  /** Times are in ISO 8601. */
  checkedAt: string | null;
  /**
   * Both values sit in one object, so an attempt number never appears without the time of the next
   * try.
   */
  retry: { attempt: number; nextRetryAt: string } | null;
  error: AppUpdateError | null;
}

/**
 * `state` is present on failure too, so the caller needs no extra getState. `error` is optional
 * even then.
 */
export interface AppUpdateActionResult {
  success: boolean;
  recoverable?: boolean;
  error?: string;
  state: AppUpdateState;
}

/**
 * Carries no state, unlike the other actions' result. `cancelled` tells a declined restart from a
 * failed one.
 */
export interface AppUpdateRestartResult {
  success: boolean;
  error?: string;
  /** Whether the user decided not to restart now. */
  cancelled?: boolean;
}

export const updateChannels = {
  getState: createRequestChannel<[], AppUpdateState>('app-update:get-state', 0),
  checkForUpdates: createRequestChannel<[], AppUpdateActionResult>('app-update:check', 0),
  downloadUpdate: createRequestChannel<[], AppUpdateActionResult>('app-update:download', 0),
  restartToUpdate: createRequestChannel<[], AppUpdateRestartResult>(
    'app-update:restart-and-install',
    0,
  ),
  onStateChanged: createEventChannel<AppUpdateState>('app-update:state-changed'),
};
