import type {
  ActorCommand,
  ActorControl,
  ActorProjection,
  CommandReceipt,
} from '../../services/cloud/actors/actor-records';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SubmissionFailure } from '../../services/cloud/errors/submission-failure';
import type { CommandChangeEvent } from '../../services/realtime/conversation-events';
import type { ActorCommandEntry, ConversationActorState, SearchWindow } from '../actor/actor-state';
import type { ProjectionSyncOptions } from '../actor/projection-sync';
import type { ContextPill } from '../pills/context-pill';
import type { ConversationChange, ConversationWriteToken } from '../records/conversation-metadata';
import type { TodoItem } from '../rows/timeline-block';
import type { TranscriptRow } from '../rows/transcript-row';
import type { ConversationBootstrap } from './conversation-bootstrap';
import type { PendingSubmission, SubmissionOutcome } from './pending-submissions';
import type { PreloadOptions } from './preload-conversation';

/** The state of one open conversation, with the functions that change it. */
export interface ConversationThreadStore {
  state: ConversationActorState;
  /** The rows that the transcript shows. */
  messages: TranscriptRow[];
  /** The latest rows, even while the transcript shows older messages around a search result. */
  liveMessages: TranscriptRow[];
  queuedCommands: ActorCommandEntry[];
  /** Returns the latest state, which the page may not have rendered yet. */
  readState(): ConversationActorState;
  subscribe(listener: () => void): () => void;
  localCommandSubmitted(command: ActorCommand): void;
  /**
   * Restores a stored prompt that the service hasn't confirmed yet. Shows the prompt at its former position in the
   * transcript, if that position is known.
   */
  restorePendingCommand(command: ActorCommand, transcriptAnchorSequence?: number): void;
  submissionFailed(
    commandId: string,
    error: string,
    failure?: SubmissionFailure,
    failedAt?: number,
  ): void;
  submissionReconciling(commandId: string): void;
  submissionRejected(commandId: string): void;
  applyReceipt(acceptance: CommandReceipt): void;
  markQueuedCommandSteering(commandId: string): void;
  markQueuedSteerDispatched(commandId: string): void;
  markQueuedCommandDeleting(commandId: string): void;
  restoreQueuedCommand(commandId: string): void;
  applyProjection(projection: ActorProjection, source?: 'history_page'): void;
  requestProjectionSync(demand: ProjectionSyncOptions): void;
  applyProjectionSync(requestId: number, projection: ActorProjection): void;
  failProjectionSync(
    requestId: number,
    targetRevisionAtStart: number | null,
    retryUnversioned?: boolean,
  ): void;
  reset(conversationId?: string | null): void;
  applySearchWindow(window: SearchWindow): void;
  exitSearchWindow(): void;
}

export interface TodoPlan {
  revisionKey: string;
  intentSummary: string;
  items: TodoItem[];
  completedCount: number;
  totalCount: number;
  fromEarlierPrompt: boolean;
}

/** A prompt in the queue, as the composer shows it. */
export interface QueuedMessageView {
  inputId: string;
  conversationId: string;
  targetTurnId: string | null;
  authorId: string;
  content: string;
  attachmentFilenames: string[];
  submittedContextPills: ContextPill[];
  contextPills: ContextPill[];
  clientMessageId: string;
  createdAt: number;
  status: 'steering' | 'submitting' | 'queued';
  requestMode: 'interrupt' | 'queue';
  queueLabel: string;
}

export interface ResolvedAuthor {
  label: string;
  /** The text from which the color of the author's avatar is calculated. */
  seed: string;
  isSelf: boolean;
}

export interface AnswerText {
  conversationId: string;
  messageId: string;
  content: string;
}

/** Caches the state and the pending prompts of conversations, including those that aren't open. */
export interface ConversationBootstrapCache {
  get(conversationId: string | null): ConversationBootstrap | null;
  preload(conversationId: string, options?: PreloadOptions): Promise<ConversationBootstrap>;
  invalidate(conversationId: string | null): void;
  publishState(
    state: ConversationActorState,
    token: ConversationWriteToken,
    options?: { authoritative?: boolean },
  ): boolean;
  /** Lists the prompts that were sent, but that the cached conversation doesn't contain yet. */
  listPending(conversationId: string): readonly PendingSubmission[];
  registerPending(command: ActorCommand, transcriptAnchorSequence?: number): void;
  settlePending(conversationId: string, commandId: string, outcome: SubmissionOutcome): void;
  claimReplay(conversationId: string, commandId: string): boolean;
  claimUserRetry(conversationId: string, commandId: string): boolean;
  hasRecoveryPending(conversationId: string, commandId?: string): boolean;
}

export type ProjectionSignal = Omit<CommandChangeEvent, 'reason'> & {
  reason: CommandChangeEvent['reason'] | 'subscription_started';
};

/** The result of `useChatThread`, for the chat page. */
export interface ChatThread {
  bootstrapCache: ConversationBootstrapCache;
  hasCachedConversation: boolean;
  threadStore: ConversationThreadStore;
  messages: TranscriptRow[];
  liveMessages: TranscriptRow[];
  queuedMessages: QueuedMessageView[];
  plan: TodoPlan | null;
  planProvenance: ReadonlyMap<string, 'history' | 'live'>;
  actorControl: ActorControl | null;
  activeAssistantMessageId: string | null;
  stoppableCommandId: string | null;
  isActorBusy: boolean;
  isActorActive: boolean;
  previewConversationId: string | null;
  answerPreview: AnswerText | null;
  onAnswerDelta(delta: AnswerText): void;
  onAnswerReplace(answer: AnswerText): void;
  onAnswerReset(conversationId: string): void;
  onLocalCommand(conversationId: string, commandId: string): void;
  receiveLiveProjection(projection: ActorProjection): void;
  isSharedChat: boolean;
  resolveQueuedAuthor(authorId: string | null): ResolvedAuthor;

  conversation: Conversation | null;
  setConversation(change: ConversationChange): void;
  isLoading: boolean;
  isLoadingOlder: boolean;
  hasMoreOlder: boolean;
  error: string | null;
  reloadProjection(): Promise<void>;
  receiveProjection(projection: ActorProjection): void;
  requestProjectionSync(signal: ProjectionSignal): void;
  loadOlder(): Promise<void>;
  /** Loads all older turns. Returns false if that fails. */
  loadWhole(abortSignal: AbortSignal): Promise<boolean>;
}
