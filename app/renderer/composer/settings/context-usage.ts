import { isRecord } from '../../../../base/common/is-record';

/** How much of the model's context window a conversation fills. */
export interface ContextUsage {
  /** Null until somebody has told it. */
  estimate: {
    total_tokens?: number;
    context_window_tokens?: number;
    [field: string]: unknown;
  } | null;
  /** Older messages were just summarised. */
  compacted: boolean;
  /** The turn that it was counted at. */
  turnRevision: number | null;
  /** While this chat was open; the transcript says so once. */
  compactionNoticePending: boolean;
}

/** What a running turn tells of it. */
export interface ContextUsageNews {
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

/** Old news of a turn may come late; a summary keeps the count until the next one. */
export function withUsageNews(held: ContextUsage, news: ContextUsageNews): ContextUsage {
  const compacted = news.compacted === true;
  const revision = typeof news.turnRevision === 'number' ? news.turnRevision : null;
  if (revision !== null && held.turnRevision !== null && revision <= held.turnRevision) return held;
  const estimate = isRecord(news.estimate) ? news.estimate : held.estimate;
  return {
    estimate: compacted ? (held.estimate ?? estimate) : estimate,
    compacted,
    turnRevision: revision ?? held.turnRevision,
    compactionNoticePending: held.compactionNoticePending || compacted,
  };
}
