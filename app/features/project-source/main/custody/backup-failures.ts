import type { CustodyFailureReason } from '../../contract/custody';
import type { ForgeMintFailure } from './forge-custody-client';
import type { PushFailure } from './push-checkpoint';

export type BackupFailure =
  | 'checkpoint'
  | 'incomplete-checkpoint'
  | 'short-lived-token'
  | 'setup'
  | 'history-of-user'
  | 'unexpected'
  | `mint-${ForgeMintFailure['kind']}`
  | `push-${PushFailure}`;

interface ShownFailure {
  reason: CustodyFailureReason;
  /** Whether a later attempt may succeed without the user doing anything. */
  willRetry: boolean;
}

/** Failures that affect only one folder, so that the project's other folders can still be backed up. */
const OF_ONE_FOLDER: readonly BackupFailure[] = [
  ...(['checkpoint', 'incomplete-checkpoint', 'setup', 'unexpected'] as const),
  ...(['push-too-large', 'push-diverged'] as const),
];

export const affectsEveryFolder = (failure: BackupFailure): boolean =>
  !OF_ONE_FOLDER.includes(failure);

/** How the window shows each failure. Null if it shows nothing. */
export const SHOWN_FAILURES: Readonly<Record<BackupFailure, ShownFailure | null>> = {
  checkpoint: { reason: 'checkpoint', willRetry: true },
  'incomplete-checkpoint': { reason: 'checkpoint', willRetry: false },

  'mint-disabled': null,
  'mint-unavailable': { reason: 'mint', willRetry: true },
  // This error usually means that the backup server's disk is full, so a later attempt may succeed.
  'mint-provisioning-failed': { reason: 'mint', willRetry: true },
  'mint-linked': { reason: 'mint', willRetry: false },
  'mint-forbidden': { reason: 'mint', willRetry: false },
  'mint-missing': { reason: 'mint', willRetry: false },
  'short-lived-token': { reason: 'mint', willRetry: true },

  setup: { reason: 'push', willRetry: true },
  'history-of-user': null,

  'push-unreachable': { reason: 'offline', willRetry: true },
  'push-broken-host': { reason: 'push', willRetry: true },
  'push-too-large': { reason: 'too-large', willRetry: false },
  'push-diverged': { reason: 'diverged', willRetry: false },
  'push-refused': { reason: 'push', willRetry: false },
  'push-missing': { reason: 'push', willRetry: false },
  'push-unauthorized': { reason: 'push', willRetry: false },
  unexpected: { reason: 'push', willRetry: true },
};
