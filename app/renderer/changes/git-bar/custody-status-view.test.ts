/*
 * Checks the texts for backup ages, retry countdowns and backup states. The tested functions
 * receive the current time as an argument, so a fixed time is enough and no fake timers are
 * needed.
 */
import { expect, it } from 'vitest';
import type { ManagedCustodyState } from '../../../features/project-source/contract/custody';
import { formatBackupAge, formatRetryCountdown } from './backup-age';
import { custodyStatusView } from './custody-status-view';

const now = 1_800_000_000_000;
const ago = (seconds: number) => now - seconds * 1000;

// Each unit is rounded from the one before: 90 seconds are 1.5 minutes and become 2, while 3570
// seconds are 59.5 minutes, become 60 and so move on to "1 hr". A time in the future counts as 0
// seconds.
it.each([
  [-5, 'just now'],
  [59, 'just now'],
  [90, '2 min ago'],
  [3570, '1 hr ago'],
  [26 * 3600, '1 d ago'],
])('formats the age of a backup from %s seconds ago as "%s"', (seconds, text) => {
  expect(formatBackupAge(ago(seconds), now)).toBe(text);
});

// Countdowns are rounded up, so 61 seconds become 2 minutes and the wait is never shown as 0.
it.each([
  [0.2, 'in about 1 sec'],
  [59, 'in about 59 sec'],
  [61, 'in about 2 min'],
])('formats a retry in %s seconds as "%s"', (seconds, text) => {
  expect(formatRetryCountdown(now + seconds * 1000, now)).toBe(text);
});

it.each<[ManagedCustodyState, string | null]>([
  [{ kind: 'idle' }, null],
  [{ kind: 'working' }, 'Backing up…'],
  [{ kind: 'working', lastBackedUpAt: ago(720) }, 'Backing up… · last backup 12 min ago'],
  [{ kind: 'backed-up', at: now, excluded: 0 }, 'Backed up · just now'],
  [{ kind: 'backed-up', at: ago(240), excluded: 1 }, 'Backed up · 4 min ago · 1 file excluded'],
  [{ kind: 'backed-up', at: now, excluded: 2 }, 'Backed up · just now · 2 files excluded'],
  [
    { kind: 'backed-up', at: now, excluded: 0, unreadable: ['data'] },
    'Backed up · just now · 1 unreadable',
  ],
])('shows the backup state %o as %s', (state, label) => {
  // The comparison covers the whole view, so these states must have neither a tooltip nor a retry
  // action.
  expect(custodyStatusView(state, now, null)).toEqual({ label });
});

it('explains why a backup failed, and whether it will be retried', () => {
  const failed = { kind: 'failed', reason: 'push' } as const;
  expect(
    custodyStatusView({ ...failed, willRetry: true, lastBackedUpAt: ago(720) }, now, now + 30_000),
  ).toEqual({
    label: 'Changes pending · backed up 12 min ago',
    tooltip:
      'Latest changes are not backed up because the backup could not be sent. Last successful backup: 12 min ago. Automatic retry scheduled in about 30 sec. You can retry now.',
    action: 'retry',
  });
  // Without an earlier backup, the label is "Backup pending" instead of "Changes pending", and the
  // tooltip says that none is recorded.
  expect(custodyStatusView({ ...failed, reason: 'diverged', willRetry: false }, now, null)).toEqual(
    {
      label: 'Backup pending',
      tooltip:
        "Latest changes are not backed up because this project's backup is out of sync. No successful remote backup is recorded for this session. Automatic retry is not available. Select Retry after resolving the issue.",
      action: 'retry',
    },
  );
  // The advice about the merge appears only for the reason "checkpoint" without an automatic
  // retry, directly after the sentence with the reason.
  const blocked = { ...failed, reason: 'checkpoint', willRetry: false } as const;
  expect(custodyStatusView(blocked, now, null).tooltip).toContain(
    "couldn't save a local snapshot. A merge is in progress in the project folder",
  );
});
