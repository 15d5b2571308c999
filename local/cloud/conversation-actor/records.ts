import type { ConversationCommand, MessageUnit, TurnStatus } from '../../runtime-link';

/** The records of a conversation as its actor publishes them. */
export type ActorPhase = 'idle' | 'running' | 'stopping' | 'blocked';

export type CommandState =
  'pending' | 'processing' | 'processed' | 'interrupted' | 'canceled' | 'failed';

export interface ActorSnapshot {
  conversation_id: string;
  command_id: string;
  execution_sequence: number;
  user_message_id: string;
  assistant_message_id: string;
  status: TurnStatus;
  units: MessageUnit[];
  error: string | null;
  metadata: Record<string, unknown>;
  updated_at: string;
  actor_cursor: { incarnation: number; revision: number };
  message_revision: number;
}

export interface CommandRecord {
  command: ConversationCommand;
  /** The order of acceptance. */
  actor_sequence: number;
  /** The place in the transcript; null until a turn begins with the command or takes it in. */
  execution_sequence: number | null;
  state: CommandState;
  user_message_id: string;
  assistant_message_id: string;
  interrupt_reserved: boolean;
  interrupt_deferred: boolean;
  delivered_to_command_id: string | null;
  /** Who took the command out of the queue, where somebody did. */
  canceled_by?: string;
  latest_promotion_outcome: { applied: boolean; actor_sequence: number } | null;
  snapshot: ActorSnapshot | null;
  turn_started_at: string | null;
  turn_elapsed_ms: number | null;
  /** For an interruption: the turn it is meant for, and since which command it waits as one. */
  steers: { command_id: string | null; since: number } | null;
  /** For a promotion: whether it took effect. */
  promotion_applied: boolean | null;
}

export interface ActorControl {
  protocol_version: 1;
  conversation_id: string;
  revision: number;
  phase: ActorPhase;
  active_command_id: string | null;
  pending_command_ids: string[];
  reserved_interrupt_command_id: string | null;
}

export interface ActorProjection {
  protocol_version: 1;
  conversation_id: string;
  kind: 'checkpoint' | 'scoped_checkpoint' | 'frame';
  prev_revision?: number;
  has_more: boolean;
  commands: CommandRecord[];
  control: ActorControl;
}

/** The answer that began with the user's prompt: what other agents found for it goes on with it. */
export const getRequestTurnId = ({ command, assistant_message_id }: CommandRecord): string =>
  String(command.metadata.request_turn_id ?? assistant_message_id);

export function isFinished(state: CommandState): boolean {
  return state !== 'pending' && state !== 'processing';
}
