/** How much of the model's context window a conversation fills. */
export interface ContextUsage {
  estimate: {
    total_tokens?: number;
    context_window_tokens?: number;
    [field: string]: unknown;
  } | null;
  /** Older messages were just summarised. */
  compacted: boolean;
  /** The turn that it was counted at. */
  turnRevision: number | null;
  compactionNoticePending: boolean;
}
