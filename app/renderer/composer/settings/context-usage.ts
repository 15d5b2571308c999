import { isRecord } from '../../../../base/common/is-record';

/** How much of the model's context window a conversation fills. */
export interface ContextUsage {
  /** The estimated usage, or null while it is unknown. */
  estimate: {
    total_tokens?: number;
    context_window_tokens?: number;
    [field: string]: unknown;
  } | null;
  /** Whether older messages of the conversation were summarized, according to the latest update. */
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
 * Applies an update about context usage from a running turn, unless the update is older than the current state. Keeps
 * the previous estimate if the update contains none, or if it reports that messages were summarized.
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
