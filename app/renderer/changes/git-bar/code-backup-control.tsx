/*
 * Shows the backup status of a project whose route is "forge", and renders nothing for other
 * routes or while there is no status text. The state arrives through props, and custodyStatusView
 * turns it and the current time into a label. A click sends a request without waiting for its
 * answer, so the outcome becomes visible only through a later state. A failed state is drawn as a
 * note with a separate "Retry" button, while in the other states the status itself is the button.
 */
import { CloudAlert, CloudCheck } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type {
  CustodyRoute,
  ManagedCustodyState,
} from '../../../features/project-source/contract/custody';
import { BusyRing } from '../../identity/busy-ring';
import { Icon, ShortcutTooltip } from '../../kit';
import { captureAnalyticsEvent } from '../../services/analytics/analytics';
import { isServiceOnThisComputer } from '../../services/session/window-settings';
import { isSupportChatEnabled, showSupportChat } from '../../services/support-chat/support-chat';
import { custodyStatusView } from './custody-status-view';
import { useCurrentTime } from './use-current-time';
import { requestBackup } from './use-managed-custody-backup';

/**
 * The project is null if there is none to back up. A null nextRetryAt leaves the countdown out of
 * the tooltip, and disabledReason is shown only while disabled is true.
 */
interface CodeBackupControlProps {
  project: { id: string; path: string; route: CustodyRoute; conversationId: string | null } | null;
  state: ManagedCustodyState;
  disabled: boolean;
  disabledReason?: string;
  nextRetryAt: number | null;
}

const WHAT_IS_COPIED =
  'Creates a backup on this computer of the project folder and the files changed in its chats.';
const WHAT_IS_EXCLUDED =
  'The backup doesn’t include files with secrets, or other repositories inside the project.';

function describeBackup(state: ManagedCustodyState): string | undefined {
  const hasExcluded = state.kind === 'backed-up' && state.excluded > 0;
  const unreadable = state.kind === 'backed-up' ? state.unreadable : undefined;
  const parts = [
    isServiceOnThisComputer && WHAT_IS_COPIED,
    hasExcluded && WHAT_IS_EXCLUDED,
    unreadable &&
      `These files couldn’t be read, so the backup contains their previous versions: ${unreadable.join(', ')}.`,
  ];
  // Drops the parts that don't apply. If none is left, undefined tells the caller to draw the
  // button without a tooltip.
  return parts.filter(Boolean).join(' ') || undefined;
}

/** Reports each finished or failed backup to analytics once. */
function useBackupAnalytics(projectId: string | undefined, state: ManagedCustodyState): void {
  const lastReported = useRef('');
  useEffect(() => {
    if (!projectId || (state.kind !== 'backed-up' && state.kind !== 'failed')) return;
    const isPushed = state.kind === 'backed-up';
    // Successful backups differ by their time, but failures only by their reason. A series of
    // retries that keeps failing as "offline" is therefore reported once, until another result
    // comes in between.
    const key = [projectId, state.kind, isPushed ? state.at : state.reason].join(':');
    // The effect runs again for each new state object, even if its contents are the same, so the
    // key decides whether there is anything new.
    if (lastReported.current === key) return;
    lastReported.current = key;
    captureAnalyticsEvent('managed_custody_backup_completed', {
      result: isPushed ? 'pushed' : 'failed',
      excluded: isPushed && state.excluded > 0,
      surface: 'composer',
    });
  }, [projectId, state]);
}

/** Shows when the project was last backed up. A click starts another backup. */
export function CodeBackupControl(props: CodeBackupControlProps) {
  const { project, state, disabled, disabledReason, nextRetryAt } = props;
  const isOnVostrelGit = project?.route === 'forge';
  useBackupAnalytics(project?.id, state);
  const now = useCurrentTime(isOnVostrelGit && state.kind !== 'idle');
  const { label, tooltip, action } = custodyStatusView(state, now, nextRetryAt);
  // This return has to stay below the hooks, which must run on every render. Past it, the project
  // can't be null, which backUp relies on.
  if (!isOnVostrelGit || !label) return null;

  const isWorking = state.kind === 'working';
  const isDisabled = disabled || isWorking;
  const backUp = () => {
    // The status button is only marked with aria-disabled, which doesn't block clicks, so the
    // check has to happen here.
    if (isDisabled) return;
    const { id: projectId, path: projectPath, conversationId } = project;
    void requestBackup({ projectId, projectPath, conversationId });
  };
  if (action === 'retry') {
    // Support is offered only once no automatic retry will follow.
    const needsHelp = state.kind === 'failed' && !state.willRetry;
    return (
      <>
        <ShortcutTooltip label={tooltip} side="top">
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus here to see the tooltip */}
          <span className="u-git-context-bar__issue" tabIndex={0} role="note" aria-label={label}>
            <Icon icon={CloudAlert} size={14} />
            {label}
          </span>
        </ShortcutTooltip>
        <button
          type="button"
          className="u-git-context-bar__link"
          disabled={isDisabled}
          title={disabled ? disabledReason : undefined}
          onClick={backUp}
        >
          Retry
        </button>
        {needsHelp && isSupportChatEnabled() && (
          <button type="button" className="u-git-context-bar__link" onClick={showSupportChat}>
            Contact support
          </button>
        )}
      </>
    );
  }
  // The reason why the button is disabled takes precedence over the description of the backup.
  const hint = disabled ? disabledReason : describeBackup(state);
  // Uses aria-disabled instead of disabled so that the button can still be focused and its tooltip
  // read.
  const button = (
    <button
      type="button"
      className="u-git-context-bar__control u-git-context-bar__backup"
      aria-disabled={isDisabled}
      onClick={backUp}
    >
      {isWorking ? <BusyRing /> : <Icon icon={CloudCheck} size={14} />}
      <span>{label}</span>
    </button>
  );
  return hint ? (
    <ShortcutTooltip label={hint} side="top">
      {button}
    </ShortcutTooltip>
  ) : (
    button
  );
}
