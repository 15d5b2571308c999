/**
 * What the agent runtime and the cloud service say to each other: JSON messages on one websocket,
 * opened by the runtime with the user's access token. The service decides which turn runs when;
 * the runtime does the work and reports it. Both sides import this file and nothing else of each other.
 */
export const RUNTIME_LINK_PATH = '/agents/runtime-link';

/**
 * With this header, which carries its `origin_runtime_id`, the runtime posts the prompts of its own
 * desktop to the conversation's actor. A conversation that another desktop hosts answers 409 with the
 * code "conversation_actor_host_mismatch".
 */
export const ORIGIN_RUNTIME_HEADER = 'X-Vostrel-Origin-Runtime-Id';

/** In the service's catalog: the model that the runtime brings along. It needs neither key nor network. */
export const REHEARSAL_MODEL_ID = 'vostrel_rehearsal';

/** How far the agents of a conversation may go without a question, from the narrowest to the widest. */
export const PERMISSION_MODES = ['ask_first', 'project_access', 'full_access'] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];

export type TurnStatus = 'streaming' | 'completed' | 'interrupted' | 'canceled' | 'failed';

/** One unit of an assistant message, as the conversation's record keeps and shows it. */
export interface MessageUnit {
  type: string;
  data: Record<string, unknown>;
}

export interface TurnError {
  code: string;
  message: string;
  retryable: boolean;
  suggested_action?: string;
  /** Seconds since the epoch. */
  reset_at?: number;
}

/** Why a turn ended whose host has quit or signed out. */
export const USER_LEFT_ERROR: TurnError = {
  code: 'actor_user_left',
  message:
    'Quitting Vostrel or signing out stops agents. What this one had done until then is kept.',
  retryable: true,
};

/** The whole assistant message so far: a later report replaces an earlier one. */
export interface TurnReport {
  conversation_id: string;
  command_id: string;
  /** Rises by one with each report of a turn; an equal or lower one is a repeat and changes nothing. */
  revision: number;
  status: TurnStatus;
  units: MessageUnit[];
  error: TurnError | null;
  metadata: Record<string, unknown>;
  /**
   * The steering messages that the agent has read so far: a "turn.steered" that was lost with the
   * connection would otherwise bring them back as turns of their own.
   */
  steering_command_ids?: string[];
}

/** A turn that a runtime still answers for. */
export interface OpenTurn {
  conversation_id: string;
  command_id: string;
  /** The steering messages that its agent has read: however the turn ended, they do not run again. */
  steering_command_ids?: string[];
}

export type RuntimeToService =
  | {
      type: 'register';
      /** The session id that the desktop gave its runtime; names the computer the work runs on. */
      origin_runtime_id: string;
      /**
       * Turns this process still answers for after a lost connection, those included whose last report
       * is not yet stored. All others of this runtime have died.
       */
      running: OpenTurn[];
      /** Where agents have left commands running: of an ending that it missed, the runtime is told again. */
      with_tasks?: string[];
      /**
       * SHA-256, in lower-case hexadecimal, of the proof with which this computer's desktop speaks for
       * the runtime (header `X-Vostrel-Runtime-Token`). It holds as long as this link does.
       */
      proof_digest?: string;
    }
  /**
   * The first report of a turn (streaming, no units yet) goes out before its agent does anything: a turn
   * that was never reported is started again after a crash, a reported one is not.
   */
  | { type: 'turn.report'; report: TurnReport }
  /**
   * The agent has read the steering message, so it belongs to this turn. One that no agent has read when
   * the turn ends runs as a turn of its own.
   */
  | {
      type: 'turn.steered';
      conversation_id: string;
      command_id: string;
      steering_command_id: string;
    }
  /**
   * A live event for whoever watches the conversation; published as it stands, never stored. The host's
   * own window is among them: what goes this way must not also go out on the runtime's event stream.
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

/** An earlier turn of the conversation, oldest first, for the model's memory. */
export interface PastTurn {
  command_id: string;
  /** Whoever wrote the prompt or steered the turn. */
  author_ids?: string[];
  prompt: string;
  answer: string;
  /** The prompt is the answer of another agent, which this one had asked. */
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
       * For an agent that works for another one: the conversation of that one. There is the folder, and there
       * the user is asked.
       */
      parent_conversation_id?: string;
      /** The command's author has left the chat since: the host lets his agent go on. */
      author_has_left?: boolean;
    }
  /** A message for the running turn: the agent reads it at its next step. */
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
  /** Nobody can go on with the conversation: what the runtime keeps of it goes too. */
  | { type: 'conversation.deleted'; conversation_id: string }
  /** The user has put the conversation away: what its agents have left running ends. */
  | { type: 'conversation.archived'; conversation_id: string }
  /** Somebody has changed it, maybe on another computer: it holds for the agents at work, too. */
  | {
      type: 'conversation.permissions';
      conversation_id: string;
      permission_mode: PermissionMode;
    }
  /** What the user has allowed this guest once and for all ends there: he may be let in again. */
  | { type: 'guest.left'; user_id: string }
  /** The report with this revision is stored; the runtime may forget it. */
  | { type: 'turn.stored'; conversation_id: string; command_id: string; revision: number };
