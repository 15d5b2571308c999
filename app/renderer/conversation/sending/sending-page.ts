import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import type { TranscriptRow } from '../rows/transcript-row';
import type { ConversationThreadStore } from '../thread/chat-thread';
import type { PendingPrompts, PromptOrigin } from './pending-prompts';
import type { SubmissionInputs } from './submission-inputs';

/** A chat page as sending sees it. It is read anew after each wait. */
export interface SendingPage extends PromptOrigin {
  accountId: string;
  /** Of the page's address; null for a new chat. */
  conversationId: string | null;
  /** The one on screen, which the address may not name yet. */
  shownConversationId(): string | null;
  thread: ConversationThreadStore;
  prompts: PendingPrompts;
  inputs: SubmissionInputs;
  ensureConversation(promptText: string, isCancelled: () => boolean): Promise<string>;
  sendMessage(command: ActorCommand): Promise<AcceptedCommand>;
  showError(message: string | null): void;
  /** Rows that stand in for a prompt until its conversation has it. */
  showPreparing(rows: TranscriptRow[]): void;
}

export type CurrentPage = () => SendingPage;

/** Nothing is ever sent in the name of the account that came after. */
export const accountChanged = () =>
  new RuntimeAdmissionError(
    'Your account changed. Please send again.',
    false,
    'runtime_session_changed',
  );
