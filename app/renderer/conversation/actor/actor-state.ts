import type {
  ActorCommand,
  ActorCommandRecord,
  ActorControl,
  ActorProjection,
  ActorSnapshot,
} from '../../services/cloud/actors/actor-records';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';

/** "submitting" and "submission_failed" exist in the window only: the actor has not answered yet. */
export type ActorCommandState = ActorCommandRecord['state'] | 'submitting' | 'submission_failed';

export type PromotionOutcome = NonNullable<ActorCommandRecord['latest_promotion_outcome']>;

/** The user wants a waiting prompt to go into the running turn. */
export interface SteeringIntent {
  activeCommandId: string | null;
  /** The id of the command that asks the actor for it. */
  requestId: string;
  dispatched: boolean;
}

export interface ActorCommandEntry {
  command: ActorCommand;
  /** Null until the actor has acknowledged the command. */
  actorSequence: number | null;
  executionSequence: number | null;
  /** Where a prompt of this window stands until the actor orders it. */
  transcriptAnchorSequence: number | null;
  state: ActorCommandState;
  userMessageId: string | null;
  assistantMessageId: string | null;
  interruptReserved: boolean;
  interruptDeferred: boolean;
  deliveredToCommandId: string | null;
  canceledBy: string | null;
  snapshot: ActorSnapshot | null;
  turnStartedAt: string | null;
  turnElapsedMs: number | null;
  submissionFailedAt: number | null;
  /** The order in which this window first saw the commands. */
  localOrdinal: number;
  submissionError: string | null;
  submissionFailure: SubmissionFailure | null;
  optimisticQueued: boolean;
  steeringIntent: SteeringIntent | null;
  queueMutation: 'steering' | 'deleting' | null;
  queueMutationPromotionSequence: number | null;
  latestPromotionOutcome: PromotionOutcome | null;
}

/** A slice of older history around a message that was searched for. */
export interface SearchWindow {
  projection: ActorProjection;
  has_more_before: boolean;
  has_more_after: boolean;
}

/** The projection has to be read again. */
export interface ProjectionSyncRequest {
  id: number;
  targetRevision: number | null;
  forceFresh: boolean;
  debounce: boolean;
  /** Null asks for a whole checkpoint. */
  commandIds: string[] | null;
}

/** What the window knows of one conversation. A value never changes: each change makes a new one. */
export interface ConversationActorState {
  searchWindow: SearchWindow | null;
  conversationId: string | null;
  commandsById: ReadonlyMap<string, ActorCommandEntry>;
  control: ActorControl | null;
  hasMore: boolean;
  historyComplete: boolean;
  /** Counts the checkpoints that were accepted without a conflict. */
  acceptedRecoveryGeneration: number;
  nextLocalOrdinal: number;
  /** What the last unsolved conflict with the service's records was. */
  degraded: string | null;
  projectionSync: ProjectionSyncRequest | null;
  nextProjectionSyncId: number;
}
