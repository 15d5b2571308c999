/**
 * The messages between the agent runtime and the cloud service. They are sent as JSON over one WebSocket, which the
 * runtime opens with the user's access token. The cloud service decides which turn runs when, and the runtime runs it
 * and reports the result. Both sides import this file, and nothing else of each other.
 */
export const RUNTIME_LINK_PATH = '/agents/runtime-link';

/**
 * The header with the `origin_runtime_id` of the runtime that sends a prompt. If another desktop hosts the
 * conversation, the cloud service responds with 409 and the code "conversation_actor_host_mismatch".
 */
export const ORIGIN_RUNTIME_HEADER = 'X-Vostrel-Origin-Runtime-Id';

/**
 * The ID of the runtime's built-in model in the cloud service's catalog. The model needs neither an API key nor a
 * network.
 */
export const REHEARSAL_MODEL_ID = 'vostrel_rehearsal';

/** What the agents of a conversation may do without asking, beginning with the least. */
export const PERMISSION_MODES = ['ask_first', 'project_access', 'full_access'] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];

export type TurnStatus = 'streaming' | 'completed' | 'interrupted' | 'canceled' | 'failed';

/** A part of an assistant's message, in the form in which it is stored and displayed. */
export interface MessageUnit {
  type: string;
  data: Record<string, unknown>;
}

export interface TurnError {
  code: string;
  message: string;
  retryable: boolean;
  suggested_action?: string;
  /** When to try again, in seconds since the epoch. */
  reset_at?: number;
}

/**
 * The error of a turn that ended because Vostrel was closed or signed out on the computer on which the agent was
 * running.
 */
export const USER_LEFT_ERROR: TurnError = {
  code: 'actor_user_left',
  message:
    'The agent stopped because Vostrel was closed or signed out on the computer where it was working. The work so far is saved.',
  retryable: true,
};

/** The state of a turn with the whole assistant message so far. Each report replaces the earlier ones. */
export interface TurnReport {
  conversation_id: string;
  command_id: string;
  /**
   * Increases by one with each report of a turn. A report with the same or a lower revision is a repetition, and is
   * ignored.
   */
  revision: number;
  status: TurnStatus;
  units: MessageUnit[];
  error: TurnError | null;
  metadata: Record<string, unknown>;
  /**
   * The IDs of all steering messages that the agent has read so far. They are repeated here because a "turn.steered"
   * message may have been lost, and the cloud service would then run those messages again.
   */
  steering_command_ids?: string[];
}

/** A turn that is still running, or whose last report the cloud service hasn't stored yet. */
export interface OpenTurn {
  conversation_id: string;
  command_id: string;
  /**
   * The IDs of the steering messages that the agent has read. The cloud service doesn't run them again as turns of
   * their own.
   */
  steering_command_ids?: string[];
}

export type RuntimeToService =
  | {
      type: 'register';
      /** The session ID that the desktop has given its runtime. It identifies the computer on which the turns run. */
      origin_runtime_id: string;
      /**
       * The turns that this process is still running or whose last report isn't stored yet. The cloud service concludes
       * that all other turns of this runtime have ended in a crash.
       */
      running: OpenTurn[];
      /** The IDs of the conversations in which background tasks are running. */
      with_tasks?: string[];
      /**
       * The SHA-256 hash, in lowercase hexadecimal, of the token in the header `X-Vostrel-Runtime-Token`. With this
       * token, the desktop proves that its requests belong to this runtime. The token is valid until this connection
       * ends.
       */
      proof_digest?: string;
    }
  /**
   * Reports the state of a turn. The first report must be sent before the agent does anything, because after a crash,
   * the cloud service repeats turns that were never reported.
   */
  | { type: 'turn.report'; report: TurnReport }
  /**
   * The agent has read a steering message, which is now part of this turn. Steering messages that were never read run
   * as turns of their own.
   */
  | {
      type: 'turn.steered';
      conversation_id: string;
      command_id: string;
      steering_command_id: string;
    }
  /**
   * A live event, which isn't stored. The cloud service forwards it to all windows that display the conversation. These
   * include the window on the runtime's own computer, so the runtime must not send the event there itself.
   */
  | { type: 'conversation.event'; conversation_id: string; event: Record<string, unknown> };

export interface ConversationCommand {
  command_id: string;
  conversation_id: string;
  kind: 'send' | 'interrupt' | 'cancel' | 'promote_interrupt';
  author_id: string;
  content: string;
  created_at: string;
  expected_active_command_id?: string;
  target_command_id?: string;
  metadata: Record<string, unknown>;
}

/** An earlier turn of the conversation, which the model should remember. The oldest turn comes first. */
export interface PastTurn {
  command_id: string;
  /** The IDs of the users who wrote the prompt or steered the turn. */
  author_ids?: string[];
  prompt: string;
  answer: string;
  /** Whether the prompt is the result of a subagent. */
  is_result?: boolean;
}

export type ServiceToRuntime =
  | { type: 'registered'; runtime_id: string; generation: number; user_id: string }
  | {
      type: 'turn.start';
      command: ConversationCommand;
      user_message_id: string;
      assistant_message_id: string;
      execution_sequence: number;
      history: PastTurn[];
      /**
       * For a subagent: the ID of the conversation whose agent started it. The subagent works in that conversation's
       * folder, and asks for permission there.
       */
      parent_conversation_id?: string;
      author_has_left?: boolean;
    }
  /** A message for the running turn. The agent reads it before its next step. */
  | {
      type: 'turn.steer';
      conversation_id: string;
      command_id: string;
      command: ConversationCommand;
      author_has_left?: boolean;
    }
  | {
      type: 'turn.stop';
      conversation_id: string;
      command_id: string;
      reason: 'canceled' | 'interrupted';
    }
  /** The conversation was deleted, so the runtime deletes all data that it has stored about the conversation. */
  | { type: 'conversation.deleted'; conversation_id: string }
  /** The user has archived the conversation, so the runtime stops its background tasks. */
  | { type: 'conversation.archived'; conversation_id: string }
  /** A user has changed the permission mode, possibly on another computer. It also applies to running turns. */
  | {
      type: 'conversation.permissions';
      conversation_id: string;
      permission_mode: PermissionMode;
    }
  /**
   * A collaborator has left. The runtime revokes this person's permanent permissions, so that they don't apply after a
   * new invitation.
   */
  | { type: 'guest.left'; user_id: string }
  /** Confirms that the cloud service has stored the turn's report with this revision, so the runtime can delete it. */
  | { type: 'turn.stored'; conversation_id: string; command_id: string; revision: number };
