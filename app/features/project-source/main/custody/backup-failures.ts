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
  /** Whether it can go well later without anything that the user would have to do. */
  willRetry: boolean;
}

/** Those that lie in the folder itself: the project's others can be saved all the same. */
const OF_ONE_FOLDER: readonly BackupFailure[] = [
  ...(['checkpoint', 'incomplete-checkpoint', 'setup', 'unexpected'] as const),
  ...(['push-too-large', 'push-diverged'] as const),
];

export const endsAllBackups = (failure: BackupFailure): boolean => !OF_ONE_FOLDER.includes(failure);

/** How the window shows each failure; null where there is nothing to show. */
export const SHOWN_FAILURES: Readonly<Record<BackupFailure, ShownFailure | null>> = {
  checkpoint: { reason: 'checkpoint', willRetry: true },
  'incomplete-checkpoint': { reason: 'checkpoint', willRetry: false },

  'mint-disabled': null,
  'mint-unavailable': { reason: 'mint', willRetry: true },
  // A full disk, as a rule.
  'mint-provisioning-failed': { reason: 'mint', willRetry: true },
  'mint-linked': { reason: 'mint', willRetry: false },
  'mint-forbidden': { reason: 'mint', willRetry: false },
  'mint-missing': { reason: 'mint', willRetry: false },
  'short-lived-token': { reason: 'mint', willRetry: true },

  setup: { reason: 'push', willRetry: true },
  // Left alone, as its user may have wished.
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
