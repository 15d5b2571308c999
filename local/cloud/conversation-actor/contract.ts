import type { ConversationCommand, PermissionMode } from '../../runtime-link';
import type { CloudServiceModule } from '../service-module';
import type { CommandReceipt } from './receive-command';
import type { CommandRecord } from './records';

/** The user who hosts a conversation, and the computer on which it runs. */
export interface ConversationHost {
  userId: string;
  /** Identifies the computer on which the conversation runs. Null if none has been chosen yet. */
  originRuntimeId: string | null;
  /** Whether the user has archived the conversation. */
  isArchived?: boolean;
  /** The permission mode: which actions agents may take without asking. */
  permissionMode?: PermissionMode;
}

/** Lets the conversation actors read and change the records of conversations. */
export interface ConversationDirectory {
  host(conversationId: string): ConversationHost | null;
  /**
   * Returns the ID of the conversation whose agent has started this subagent, or null if the conversation isn't a
   * subagent's.
   */
  parent(conversationId: string): string | null;
  /** Returns the IDs of all users who have the conversation in their sidebar, including its host. */
  audience(conversationId: string): string[];
  /**
   * Moves the conversation to the computer with the given checkout. Returns false if the user has no such checkout of
   * the conversation's project.
   */
  moveHost(userId: string, conversationId: string, checkoutBindingId: string): boolean;
  /** Restores the conversation from the archive, because a user has sent a prompt to it. */
  restoreFromArchive(conversationId: string): void;
  /** Returns the checkout that the conversation uses on the host's computer. */
  checkout(
    conversationId: string,
  ): { projectId: string; projectPath: string; checkoutId: string } | null;
}

/** The current state of a conversation, for example whether a turn is running. */
export interface ConversationActivity {
  running: boolean;
  /** Whether the turn is waiting for the user's permission. */
  awaitsAnswer: boolean;
  actorRevision: number;
  lastPromptPreview: string | null;
  /** The time of the last message in ISO 8601, or null before the first prompt. */
  lastMessageAt: string | null;
}

/** A live connection of an agent runtime. A newer connection from the same computer replaces it. */
export interface RuntimeSession {
  userId: string;
  originRuntimeId: string;
  runtimeId: string;
  generation: number;
}

export interface ConversationActors {
  module: CloudServiceModule;
  activity(conversationId: string): ConversationActivity;
  /**
   * Stores a command that the service itself has created, such as a message that tells an agent the result of its
   * subagent. Storing the same command again has no effect.
   */
  accept(command: ConversationCommand): Promise<CommandReceipt>;
  /**
   * Stores a new conversation with its first command, in one transaction. `create` checks whether the conversation may
   * be created, and returns a function that stores it.
   */
  begin(command: ConversationCommand, create: () => () => void): Promise<CommandReceipt>;
  /** Returns the current record of a command, or null if the conversation has no such command. */
  command(conversationId: string, commandId: string): CommandRecord | null;
  /**
   * Returns the ID of the user for whom a turn works: the last collaborator who has started or steered it, or the host
   * if there is none.
   */
  authorOfTurn(conversationId: string, turnId: string): string;
  /**
   * Registers a function that is called after a prompt has ended and its final state was stored. The function may be
   * called several times for the same prompt.
   */
  onEnded(listener: (conversationId: string) => void): void;
  /**
   * Deletes the conversation's commands. Must be called in a transaction. Returns a function that stops the running
   * turn. The caller must call this function after the transaction.
   */
  forget(conversationId: string): () => void;
  /**
   * Cancels the prompts of an author who is about to lose access. If `authorId` is null, cancels all prompts, because
   * the conversations are about to move to another person's computer. The changes are stored before this function
   * returns.
   */
  withdraw(conversationIds: string[], authorId: string | null): void;
  /**
   * Stops the running turns of archived conversations. Waiting prompts are kept, and start when the conversations are
   * restored. `userId` is the user who has archived them.
   */
  archive(conversationIds: string[], userId: string): Promise<void>;
  bringBack(conversationIds: string[]): void;
  /** Sends a conversation's new permission mode to its runtime. Must be called after each change of the mode. */
  followPermissions(conversationId: string): void;
  /**
   * Moves active conversations to the runtimes of their current hosts. Must be called after a conversation's host or
   * the host's computer has changed.
   */
  followHosts(): void;
  /** Returns the runtime that currently serves the conversation, or null if the host's computer is disconnected. */
  runtimeOf(conversationId: string): RuntimeSession | null;
  /** Closes the connections that agent runtimes have authenticated with the given session. Called after a sign-out. */
  disconnectSession(sessionId: string): void;
  /** Returns the live connection from one of the user's computers. */
  runtimeSession(userId: string, originRuntimeId: string): RuntimeSession | null;
  /** Returns whether the proof shows that a request comes from an agent runtime on one of the user's computers. */
  speaksForRuntime(userId: string, proof: string): boolean;
  /**
   * Returns whether a request really comes from the agent runtime that is running the given command. The runtime proves
   * this with `proof`.
   */
  speaksForCommand(conversationId: string, command: ClaimedCommand, proof: string): boolean;
}

interface ClaimedCommand {
  userId: string;
  commandId: string;
  originRuntimeId: string;
  generation: number;
}
