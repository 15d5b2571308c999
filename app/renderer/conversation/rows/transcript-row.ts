import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import type { ContextPill } from '../pills/context-pill';
import type { TimelineBlock } from './timeline-block';

/** What the transcript shows, one line after the other. An unchanged row keeps its identity. */
export type TranscriptRow = UserTranscriptRow | AssistantTranscriptRow | NoticeTranscriptRow;

export interface UserTranscriptRow {
  type: 'user';
  rowId: string;
  authorId: string;
  /** The command that the row shows. */
  turnId: string;
  requestTurnId: string | null;
  messageId: string | null;
  clientMessageId: string;
  content: string;
  createdAt: number;
  attachmentFilenames: string[] | null;
  contextPills: ContextPill[] | null;
  /** It has not left yet: an edited one would be sent besides it. */
  isWaiting?: boolean;
}

/** An error that the agent's turn itself told. */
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
  /** Of the answer that suggests it. */
  turnId: string;
  label: string;
  prompt: string;
  hints: NextActionHints | null;
}

/** A piece of an answer that can be quoted. */
export interface FinalAnswerBlock {
  blockId: string;
  sourceKind: 'assistant_markdown' | 'assistant_summary';
  text: string;
}

/** A prompt that came while the agent worked: it stands in the answer. */
export interface SteeringPrompt {
  prompt: UserTranscriptRow;
  /** Of the block in whose place it stands; null for the answer's end, while the turn doesn't tell of it yet. */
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
  /** Absent where nobody has steered the turn. */
  steering?: readonly SteeringPrompt[];
  assistantError: SubmissionFailure | ActorTurnError | null;
  /** Its prompt did not arrive: it can be taken out of the chat again. */
  isUnsent?: boolean;
  /** The turn was asked for again, and that waits for its turn. */
  isRepeatQueued?: boolean;
  createdAt: number;
  startedAt: number;
  completedAt: number | null;
  routingDecision: RoutingDecision | null;
  autoModelSelection: ModelSelection | null;
  nextActions: NextAction[];
  hasPersistedNextActionsUnit: boolean;
}

/** Something that the chat page says between two rows. */
export interface NoticeTranscriptRow {
  type: 'notice';
  rowId: string;
  content: '';
  notice: { kind: 'model-change'; label: string; provider: string } | { kind: 'context-compacted' };
}
