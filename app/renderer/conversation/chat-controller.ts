import type {
  AskedEnvRequest,
  EnvRequestSubmission,
} from '../../features/browser-workspace/contract/env-requests';
import type { PermissionChoice, PermissionPrompt } from '../../shared/permission-prompt';
import type { ActorCommand } from '../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../services/cloud/actors/collaborator-prompt';
import type { ActorCommandState } from './actor/actor-state';
import type { ContextAction } from './pills/context-pill';
import type { FinalAnswerBlock, NextAction } from './rows/transcript-row';
import type { QueuedMessageView } from './thread/chat-thread';

/** Values that the chat's agent waits for, and the user's way to give or refuse them. */
export interface PendingEnvValues {
  request: AskedEnvRequest;
  busy: boolean;
  /** Why the last answer was not saved. */
  error: string | null;
  submit(answer: Omit<EnvRequestSubmission, 'conversationId'>): Promise<void>;
  dismiss(): Promise<void>;
}

/** All that a user can do with a conversation: what `useChatController` gives to the chat page. */
export interface ChatController {
  connectionStatus: 'disconnected' | 'connected' | 'reconnecting';
  hasConnectedOnce: boolean;

  /** Rejects when the prompt was not taken: its text then belongs into the field again. */
  handleSubmit(text: string, clickMonotonicMs?: number): Promise<void>;
  /** The same for text that goes into the running turn. */
  handleSteer(text: string): Promise<void>;
  handleQuickAction(
    action: { action: ContextAction; prompt: string },
    answer: { messageId: string; text: string; blocks: FinalAnswerBlock[] },
  ): Promise<void>;
  handleNextAction(action: Pick<NextAction, 'prompt'> & Partial<NextAction>): Promise<void>;
  /** A failed prompt is found or sent again; an answer is asked for again, with all that led to it. */
  handleRetryMessage(turnId: string): Promise<void>;
  /** Answers the command of a prompt that did not arrive, which is out of the chat then. */
  dismissPrompt(commandId: string): ActorCommand | null;
  /**
   * With the files and quotes of the prompt that was edited. Rejects when it did not leave: what becomes
   * of it later the transcript shows.
   */
  handleResubmitMessage(text: string, editedCommandId?: string | null): Promise<void>;
  sendEnvResumptionMessage(
    conversationId: string,
    text: string,
    clientMessageId: string,
  ): Promise<AcceptedCommand>;
  handleCancel(): Promise<void>;
  isActorStopping: boolean;
  isActiveTurnReadyToSteer: boolean;

  handleQueuedSteer(queued: QueuedMessageView): void;
  handleQueuedDelete(queued: QueuedMessageView): Promise<boolean>;
  cancelQueuedForRecall(
    queued: QueuedMessageView,
  ): Promise<'canceled' | 'not_canceled' | 'inconclusive'>;
  getQueuedCommandState(queued: QueuedMessageView): Promise<ActorCommandState | null>;

  /** Null unless the agent waits for values of an environment file. */
  pendingEnvRequest: PendingEnvValues | null;

  pendingPermissionPrompt: PermissionPrompt | null;
  isPermissionAnswered: boolean;
  selectedPermissionChoiceId: string | null;
  handlePermissionChoice(choice: PermissionChoice): Promise<void>;
  handlePermissionDeny(): Promise<void>;
}
