import type {
  CustodyFailureReason,
  ManagedCustodyState,
} from '../../../features/project-source/contract/custody';
import { formatBackupAge, formatRetryCountdown } from './backup-age';

/** The label and tooltip for a project's backup status in the bar under the prompt. */
export interface CustodyChipView {
  /** The short status text, or null if there is no status to show. */
  label: string | null;
  /** Explains what went wrong with the backup, and what happens next. */
  tooltip?: string;
  action?: 'retry';
}

type Failure = Extract<ManagedCustodyState, { kind: 'failed' }>;

const REASONS: Record<CustodyFailureReason, string> = {
  checkpoint: "couldn't save a local snapshot",
  mint: "couldn't reach Vostrel's backup service",
  push: 'the backup could not be sent',
  'too-large': 'this project is too large',
  diverged: "this project's backup is out of sync",
  offline: 'no internet connection',
};

/** Tells the user how to continue if an unfinished merge prevents the project from being backed up. */
const BLOCKED_SNAPSHOT =
  'A merge is in progress in the project folder or in one of its chats. Finish or abort the merge first.';

/** Explains why a backup has failed, when the last one succeeded, and what happens next. */
function describeFailure(failure: Failure, now: number, nextRetryAt: number | null): string {
  const { reason, willRetry, lastBackedUpAt } = failure;
  const isSnapshotBlocked = reason === 'checkpoint' && !willRetry;
  const lastBackup =
    lastBackedUpAt === undefined
      ? 'No successful remote backup is recorded for this session.'
      : `Last successful backup: ${formatBackupAge(lastBackedUpAt, now)}.`;
  const countdown = nextRetryAt === null ? '' : ` ${formatRetryCountdown(nextRetryAt, now)}`;
  const nextStep = willRetry
    ? `Automatic retry scheduled${countdown}. You can retry now.`
    : 'Automatic retry is not available. Select Retry after resolving the issue.';
  return [
    `Latest changes are not backed up because ${REASONS[reason]}.`,
    ...(isSnapshotBlocked ? [BLOCKED_SNAPSHOT] : []),
    lastBackup,
    nextStep,
  ].join(' ');
}

/** Describes a project's backup status for the bar under the prompt. */
export function custodyStatusView(
  state: ManagedCustodyState,
  now: number,
  nextRetryAt: number | null,
): CustodyChipView {
  switch (state.kind) {
    case 'idle':
      return { label: null };
    case 'working': {
      const { lastBackedUpAt } = state;
      if (lastBackedUpAt === undefined) return { label: 'Backing up…' };
      return { label: `Backing up… · last backup ${formatBackupAge(lastBackedUpAt, now)}` };
    }
    case 'backed-up': {
      const { at, excluded, unreadable = [] } = state;
      const parts = [
        'Backed up',
        formatBackupAge(at, now),
        excluded > 0 && `${excluded} file${excluded > 1 ? 's' : ''} excluded`,
        unreadable.length > 0 && `${unreadable.length} unreadable`,
      ];
      return { label: parts.filter(Boolean).join(' · ') };
    }
    case 'failed': {
      const { lastBackedUpAt } = state;
      return {
        label:
          lastBackedUpAt === undefined
            ? 'Backup pending'
            : `Changes pending · backed up ${formatBackupAge(lastBackedUpAt, now)}`,
        tooltip: describeFailure(state, now, nextRetryAt),
        action: 'retry',
      };
    }
  }
}
