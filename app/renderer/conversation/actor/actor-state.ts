import type {
  ActorCommand,
  ActorCommandRecord,
  ActorControl,
  ActorProjection,
  ActorSnapshot,
} from '../../services/cloud/actors/actor-records';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';

/**
 * A command's state. This window uses "submitting" and "submission_failed" until the service has acknowledged the
 * command. The service itself doesn't have these two states.
 */
export type ActorCommandState = ActorCommandRecord['state'] | 'submitting' | 'submission_failed';

export type PromotionOutcome = NonNullable<ActorCommandRecord['latest_promotion_outcome']>;

/** The user's request to send a queued prompt to the agent during the running turn. */
export interface SteeringIntent {
  activeCommandId: string | null;
  requestId: string;
  dispatched: boolean;
}

export interface ActorCommandEntry {
  command: ActorCommand;
  /** The command's sequence number, or null until the command has been acknowledged. */
  actorSequence: number | null;
  executionSequence: number | null;
  /**
   * If the prompt could not be sent, the transcript shows it after the turn whose `executionSequence` has this value.
   */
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
  /** The command's position in the order in which this window first saw the commands. */
  localOrdinal: number;
  submissionError: string | null;
  submissionFailure: SubmissionFailure | null;
  optimisticQueued: boolean;
  steeringIntent: SteeringIntent | null;
  queueMutation: 'steering' | 'deleting' | null;
  queueMutationPromotionSequence: number | null;
  latestPromotionOutcome: PromotionOutcome | null;
}

/** The older messages around a search result that the user has opened. */
export interface SearchWindow {
  projection: ActorProjection;
  has_more_before: boolean;
  has_more_after: boolean;
}

export interface ProjectionSyncRequest {
  id: number;
  targetRevision: number | null;
  forceFresh: boolean;
  debounce: boolean;
  /** The IDs of the commands to read, or null to read the conversation's current state. */
  commandIds: string[] | null;
}

/** The window's state of one conversation. It is immutable: each change creates a new object. */
export interface ConversationActorState {
  searchWindow: SearchWindow | null;
  conversationId: string | null;
  commandsById: ReadonlyMap<string, ActorCommandEntry>;
  control: ActorControl | null;
  hasMore: boolean;
  historyComplete: boolean;
  acceptedRecoveryGeneration: number;
  nextLocalOrdinal: number;
  degraded: string | null;
  projectionSync: ProjectionSyncRequest | null;
  nextProjectionSyncId: number;
}
