import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import type { TranscriptRow } from '../rows/transcript-row';
import type { ConversationThreadStore } from '../thread/chat-thread';
import type { PendingPrompts, PromptOrigin } from './pending-prompts';
import type { SubmissionInputs } from './submission-inputs';

/**
 * The parts of a chat page that are needed to send prompts. They can change during an `await`, so read them again after
 * it.
 */
export interface SendingPage extends PromptOrigin {
  accountId: string;
  /** The ID of the conversation in the page's URL, or null for a new chat. */
  conversationId: string | null;
  /** Returns the ID of the open conversation. In a new chat, it is known before the page's URL contains it. */
  shownConversationId(): string | null;
  thread: ConversationThreadStore;
  prompts: PendingPrompts;
  inputs: SubmissionInputs;
  ensureConversation(promptText: string, isCancelled: () => boolean): Promise<string>;
  sendMessage(command: ActorCommand): Promise<AcceptedCommand>;
  showError(message: string | null): void;
  showPreparing(rows: TranscriptRow[]): void;
}

export type CurrentPage = () => SendingPage;

/** Creates the error for a prompt whose account was signed out. The prompt must not be sent with the next account. */
export const accountChanged = () =>
  new RuntimeAdmissionError(
    'Your account changed. Please send again.',
    false,
    'runtime_session_changed',
  );
