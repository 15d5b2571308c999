import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import type { ContextPill } from '../pills/context-pill';
import type { TimelineBlock } from './timeline-block';

/** A row of the transcript. An unchanged row stays the same object. */
export type TranscriptRow = UserTranscriptRow | AssistantTranscriptRow | NoticeTranscriptRow;

export interface UserTranscriptRow {
  type: 'user';
  rowId: string;
  authorId: string;
  turnId: string;
  requestTurnId: string | null;
  messageId: string | null;
  clientMessageId: string;
  content: string;
  createdAt: number;
  attachmentFilenames: string[] | null;
  contextPills: ContextPill[] | null;
  /**
   * Whether the prompt is still waiting to be sent. Such a prompt can't be edited, because the original would be sent
   * as well.
   */
  isWaiting?: boolean;
}

/** An error that the agent's turn itself has reported. */
export interface ActorTurnError {
  code: string;
  message: string;
  retryable?: boolean;
  suggestedAction?: string;
  resetAt?: number;
}

export interface ArtifactMetadata {
  path: string;
  artifactType: string;
  title: string;
  titlePrefix: string;
  mimeType?: string;
  size?: number;
  attachmentId?: string;
  conversationId?: string;
  contentHash?: string;
}

export interface RoutingDecision {
  classifier: 'arch' | 'jev';
  workflow: string | null;
  recommended_model_id: string | null;
  executed_model_id: string | null;
  effort: string | null;
  action: 'stay' | 'switch' | 'pending';
  reason: string;
  task_boundary: 'read_only_child' | 'workspace_write_child';
  verification_status: 'pending' | 'accepted' | 'rejected' | 'not_required';
}

export interface NextActionHints {
  actionKind: string | null;
  preferredExecutor?: 'claude' | 'codex';
  fallbackExecutor?: 'claude' | 'codex';
  sourceBlockIds: string[];
}

export interface NextAction {
  id: string;
  /** The ID of the turn whose answer suggests the action. */
  turnId: string;
  label: string;
  prompt: string;
  hints: NextActionHints | null;
}

/** A part of an answer that can be quoted. */
export interface FinalAnswerBlock {
  blockId: string;
  sourceKind: 'assistant_markdown' | 'assistant_summary';
  text: string;
}

/** A prompt that was sent to the agent during its turn. The transcript shows it within the answer. */
export interface PromptDuringAnswer {
  prompt: UserTranscriptRow;
  /**
   * The user sent this prompt while the agent was working, so it is shown within the answer, at the block with this ID.
   * If the ID is null, the prompt is shown at the end of the answer.
   */
  blockId: string | null;
}

export interface AssistantTranscriptRow {
  type: 'ai';
  rowId: string;
  turnId: string;
  requestTurnId: string | null;
  messageId: string | null;
  status: 'pending' | 'streaming' | 'completed' | 'interrupted' | 'canceled' | 'failed' | null;
  isStreaming: boolean;
  content: string;
  streamingMessages:
    | { type: 'stream'; message_type: 'text'; content: string; sequence: number }[]
    | null;
  timelineBlocks: TimelineBlock[] | null;
  answerText: { text: string; blocks: FinalAnswerBlock[] } | null;
  artifactMetadata: ArtifactMetadata | null;
  /** The prompts that were sent to the agent during its turn. Absent if there were none. */
  steering?: readonly PromptDuringAnswer[];
  assistantError: SubmissionFailure | ActorTurnError | null;
  isUnsent?: boolean;
  /** Whether a repetition of the turn is waiting in the queue. */
  isRetryQueued?: boolean;
  createdAt: number;
  startedAt: number;
  completedAt: number | null;
  routingDecision: RoutingDecision | null;
  autoModelSelection: ModelSelection | null;
  nextActions: NextAction[];
  hasPersistedNextActionsUnit: boolean;
}

/** A notice between two rows, such as a change of the model. */
export interface NoticeTranscriptRow {
  type: 'notice';
  rowId: string;
  content: '';
  notice: { kind: 'model-change'; label: string; provider: string } | { kind: 'context-compacted' };
}
