/*
 * Turns the state from usePushToGitHub into one button: its label and icon show a running sync,
 * the age of the last one, or that there is none. The dialog from the same hook is rendered beside
 * the button.
 */
import { CloudCheck, CloudUpload } from 'lucide-react';
import { BusyRing } from '../../identity/busy-ring';
import { Icon, ShortcutTooltip } from '../../kit';
import { formatBackupAge } from './backup-age';
import { useCurrentTime } from './use-current-time';
import { type PushToGitHubInputs, usePushToGitHub } from './use-github-sync';

/** Shows the button that pushes a project's changes to GitHub, and the time of the last successful sync. */
export function GitHubSyncControl({
  disabledReason,
  ...inputs
}: PushToGitHubInputs & { disabledReason?: string }) {
  const { isSyncing, syncedAt, sync, dialog } = usePushToGitHub(inputs);
  // The clock only ticks once there is a sync time, because nothing but the label's age depends on
  // it.
  const now = useCurrentTime(syncedAt !== null);
  const idleLabel =
    syncedAt === null ? 'Sync GitHub' : `Synced · ${formatBackupAge(syncedAt, now)}`;
  // Uses aria-disabled, which doesn't block clicks, so sync() is still called while the button
  // looks disabled.
  const button = (
    <button
      type="button"
      className="u-git-context-bar__control"
      aria-disabled={inputs.disabled || isSyncing}
      onClick={() => void sync()}
    >
      {isSyncing ? (
        <BusyRing />
      ) : (
        <Icon icon={syncedAt === null ? CloudUpload : CloudCheck} size={14} />
      )}
      {isSyncing ? 'Syncing GitHub…' : idleLabel}
    </button>
  );
  const hint = inputs.disabled && disabledReason;
  return (
    <>
      {hint ? (
        <ShortcutTooltip label={hint} side="top">
          {button}
        </ShortcutTooltip>
      ) : (
        button
      )}
      {dialog}
    </>
  );
}
