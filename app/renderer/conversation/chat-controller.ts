import type {
  DisplayedEnvRequest,
  EnvRequestSubmission,
} from '../../features/browser-workspace/contract/env-requests';
import type { PermissionChoice, PermissionPrompt } from '../../shared/permission-prompt';
import type { ActorCommand } from '../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../services/cloud/actors/collaborator-prompt';
import type { ActorCommandState } from './actor/actor-state';
import type { ContextAction } from './pills/context-pill';
import type { FinalAnswerBlock, NextAction } from './rows/transcript-row';
import type { QueuedMessageView } from './thread/chat-thread';

/** An agent's request for environment variables, with functions to provide or refuse their values. */
export interface PendingEnvValues {
  request: DisplayedEnvRequest;
  busy: boolean;
  /** Why the values could not be saved. */
  error: string | null;
  submit(answer: Omit<EnvRequestSubmission, 'conversationId'>): Promise<void>;
  dismiss(): Promise<void>;
}

/** Everything that a user can do in a chat. `useChatController` returns it for the chat page. */
export interface ChatController {
  connectionStatus: 'disconnected' | 'connected' | 'reconnecting';
  hasConnectedOnce: boolean;

  /** Sends a prompt. Rejects if the prompt was not accepted, so that its text can return to the composer. */
  handleSubmit(text: string, clickMonotonicMs?: number): Promise<void>;
  /** Sends a prompt to the agent during the running turn. Rejects in the same cases as `handleSubmit`. */
  handleSteer(text: string): Promise<void>;
  handleQuickAction(
    action: { action: ContextAction; prompt: string },
    answer: { messageId: string; text: string; blocks: FinalAnswerBlock[] },
  ): Promise<void>;
  handleNextAction(action: Pick<NextAction, 'prompt'> & Partial<NextAction>): Promise<void>;
  /**
   * Sends a failed prompt again if it has not arrived. Otherwise, repeats the turn, including the prompts that were
   * sent to the agent during that turn.
   */
  handleRetryMessage(turnId: string): Promise<void>;
  /** Removes an unsent prompt from the chat, and returns its command. */
  dismissPrompt(commandId: string): ActorCommand | null;
  /**
   * Sends an edited prompt with the files and context items of the original one. Rejects if the prompt can't be sent.
   * Later errors appear in the transcript.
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

  /** The agent's request for values of an environment file. Null if there is none. */
  pendingEnvRequest: PendingEnvValues | null;

  pendingPermissionPrompt: PermissionPrompt | null;
  isPermissionAnswered: boolean;
  selectedPermissionChoiceId: string | null;
  handlePermissionChoice(choice: PermissionChoice): Promise<void>;
  handlePermissionDeny(): Promise<void>;
}
