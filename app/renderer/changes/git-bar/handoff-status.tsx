import { TriangleAlert } from 'lucide-react';
import type { RuntimeHandoffPhase } from '../../../shared/runtime-handoff';
import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import { BusyRing } from '../../identity/busy-ring';
import { Icon } from '../../kit';

type HandoffFacts = Pick<
  RuntimeHandoffView,
  | 'phase'
  | 'direction'
  | 'isBusy'
  | 'recoveryRequired'
  | 'failureReason'
  | 'statusMessage'
  | 'migrationMessage'
  | 'localPreviewError'
>;

const LABELS: Partial<Record<RuntimeHandoffPhase, string>> = {
  securing: 'Securing session',
  cloud_queued: 'Cloud queued',
  allocating: 'Allocating cloud',
  restoring: 'Restoring workspace',
  snapshotting: 'Snapshotting workspace',
  provisioning: 'Provisioning VM',
  starting: 'Starting VM',
  syncing: 'Syncing files',
  rebinding: 'Resuming locally',
  resuming_local: 'Resuming locally',
};

/**
 * Returns the message to show above the composer. The message is about moving the chat between this computer and the
 * cloud, or about a problem with the chat's folder.
 */
export function getNoticeAboveComposer(
  handoff: HandoffFacts,
  gitBarNotice: string | null,
): string | null {
  const { phase, direction, failureReason, localPreviewError } = handoff;
  if (handoff.migrationMessage) return handoff.migrationMessage;
  if (gitBarNotice) return gitBarNotice;
  if (direction === 'to_local' && phase === 'failed' && failureReason) {
    return `VM handoff failed: ${failureReason}`;
  }
  return phase === 'idle' && localPreviewError ? `Local preview: ${localPreviewError}` : null;
}

interface CloudHandoffStatusProps {
  handoff: HandoffFacts;
  /** Whether another message is already shown above the composer. */
  isComposerNoticeShown: boolean;
  onRetry(): void;
}

/**
 * Shows the progress while a chat returns from the cloud to this computer. If that has failed, shows a button to retry.
 */
export function CloudHandoffStatus({
  handoff,
  isComposerNoticeShown,
  onRetry,
}: CloudHandoffStatusProps) {
  const { phase, direction, isBusy, statusMessage, failureReason } = handoff;
  if (handoff.recoveryRequired) {
    const reason = failureReason ?? statusMessage ?? undefined;
    return (
      <span className="u-git-context-bar__pair">
        <span className="u-git-context-bar__issue" role="alert" title={reason}>
          <Icon icon={TriangleAlert} size={14} />
          Recovery needed
        </span>
        <button type="button" className="u-git-context-bar__link" onClick={onRetry}>
          Retry recovery
        </button>
      </span>
    );
  }
  const isReturning = direction === 'to_local' && phase !== 'failed' && isBusy;
  if (isComposerNoticeShown || !isReturning || !statusMessage) return null;
  return (
    <span role="status" title={statusMessage}>
      <BusyRing />
      {phase && LABELS[phase]}
    </span>
  );
}
