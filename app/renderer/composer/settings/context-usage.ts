import { isRecord } from '../../../../base/common/is-record';

/** How much of the model's context window a conversation fills. */
export interface ContextUsage {
  /** The estimated usage, or null while it is unknown. */
  estimate: {
    total_tokens?: number;
    context_window_tokens?: number;
    [field: string]: unknown;
  } | null;
  /** Whether older messages were just summarized. */
  compacted: boolean;
  /** The revision of the last update that was applied. Older updates are ignored. */
  turnRevision: number | null;
  /** Whether older messages were summarized while this chat was open. The transcript then mentions it. */
  compactionNoticePending: boolean;
}

/** An update from a running turn, not validated yet. */
export interface ContextUsageUpdate {
  estimate: unknown;
  compacted: unknown;
  turnRevision: unknown;
}

export const UNKNOWN_USAGE: ContextUsage = {
  estimate: null,
  compacted: false,
  turnRevision: null,
  compactionNoticePending: false,
};

/**
 * Applies an update from a running turn, unless it is older than the current state. If the update contains no estimate,
 * or only reports that messages were summarized, the previous estimate is kept.
 */
export function applyContextUsageUpdate(
  currentUsage: ContextUsage,
  update: ContextUsageUpdate,
): ContextUsage {
  const currentRevision = currentUsage.turnRevision;
  const revision = typeof update.turnRevision === 'number' ? update.turnRevision : null;
  const isOutdated = revision !== null && currentRevision !== null && revision <= currentRevision;
  if (isOutdated) return currentUsage;

  const compacted = update.compacted === true;
  const newEstimate = isRecord(update.estimate) ? update.estimate : null;
  const estimate = compacted
    ? (currentUsage.estimate ?? newEstimate)
    : (newEstimate ?? currentUsage.estimate);
  return {
    estimate,
    compacted,
    turnRevision: revision ?? currentRevision,
    compactionNoticePending: currentUsage.compactionNoticePending || compacted,
  };
}
