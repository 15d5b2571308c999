import type { ConversationCommand, PermissionMode } from '../../runtime-link';
import type { CloudServiceModule } from '../service-module';
import type { CommandReceipt } from './receive-command';
import type { CommandRecord } from './records';

/** The user whose desktop runs a conversation, and that desktop. */
export interface ConversationHost {
  userId: string;
  /** The session id that the desktop gave its runtime; null while no desktop has taken the chat. */
  originRuntimeId: string | null;
  /** The user has put the conversation away. */
  isArchived?: boolean;
  /** How far the agents may go without a question. */
  permissionMode?: PermissionMode;
}

/** What the conversation actors ask of the service's own records of conversations. */
export interface ConversationDirectory {
  host(conversationId: string): ConversationHost | null;
  /** Of an agent's own conversation: the one whose agent gave it the work. */
  parent(conversationId: string): string | null;
  /** Everyone who has the conversation in their sidebar, its host included. */
  audience(conversationId: string): string[];
  /** Moves the conversation to the desktop of one of the user's checkouts; false without that checkout. */
  moveHost(userId: string, conversationId: string, checkoutBindingId: string): boolean;
  /** Takes the conversation out of the archive, where somebody writes in it again. */
  bringBack(conversationId: string): void;
  /** The checkout on the host's desktop that the conversation works in. */
  checkout(
    conversationId: string,
  ): { projectId: string; projectPath: string; checkoutId: string } | null;
}

/** What the sidebar and the conversation record show of a conversation's work. */
export interface ConversationActivity {
  running: boolean;
  /** It goes on once somebody has allowed its next step. */
  awaitsAnswer: boolean;
  actorRevision: number;
  lastPromptPreview: string | null;
  /** ISO 8601; null before the first prompt. */
  lastMessageAt: string | null;
}

/** One live connection of an agent runtime; a later one of the same desktop replaces it. */
export interface RuntimeSession {
  userId: string;
  originRuntimeId: string;
  runtimeId: string;
  generation: number;
}

export interface ConversationActors {
  area: CloudServiceModule;
  activity(conversationId: string): ConversationActivity;
  /** Stores a command of the service itself, once however often it is given. */
  accept(command: ConversationCommand): Promise<CommandReceipt>;
  /**
   * The same for the first command of a conversation: `create` refuses it, or answers what stores the
   * conversation in the same transaction.
   */
  begin(command: ConversationCommand, create: () => () => void): Promise<CommandReceipt>;
  /** A command as it stands; null for one that the conversation does not have. */
  command(conversationId: string, commandId: string): CommandRecord | null;
  /** For whom a turn worked that is stored, as whoever steered it counts, too. */
  authorOfTurn(conversationId: string, turnId: string): string;
  /** Hears of each prompt that has ended, once that is stored; of some more than once. */
  onEnded(listener: (conversationId: string) => void): void;
  /**
   * Deletes the conversation's record, inside the caller's transaction. The function that it answers stops
   * the turn, to be called once that is stored.
   */
  forget(conversationId: string): () => void;
  /**
   * Cancels what may not begin any more: one person's prompts before he loses access or, with null,
   * everyone's before the conversations go to another person's desktop. It is stored when this returns.
   */
  withdraw(conversationIds: string[], authorId: string | null): void;
  /**
   * Stops what runs in conversations that were archived, in the name of the user who did so. What waits
   * stays, and begins when they are brought back.
   */
  archive(conversationIds: string[], userId: string): Promise<void>;
  bringBack(conversationIds: string[]): void;
  /** To be called after a change of what a conversation's agents may do without a question. */
  followPermissions(conversationId: string): void;
  /** To be called after a change of who hosts conversations, and on which desktop. */
  followHosts(): void;
  /** The runtime that serves the conversation now, or null while its desktop is away. */
  runtimeOf(conversationId: string): RuntimeSession | null;
  /** Ends the runtimes' connections of a signed-out session. */
  disconnectSession(sessionId: string): void;
  /** The live session of one of the user's desktops. */
  runtimeSession(userId: string, originRuntimeId: string): RuntimeSession | null;
  /** Whether one of the user's desktops that are connected now gave this proof to its agent runtime. */
  speaksForRuntime(userId: string, proof: string): boolean;
  /**
   * Whether the command runs now, in this conversation or for an agent that works for it, and on the very
   * runtime for which the proof speaks.
   */
  speaksForCommand(conversationId: string, command: ClaimedCommand, proof: string): boolean;
}

/** What whoever works for a command says of it. */
interface ClaimedCommand {
  userId: string;
  commandId: string;
  originRuntimeId: string;
  generation: number;
}
