import type { ModelSelection } from '../credentials/model-selection';

/**
 * The state of a chat's commands, as the cloud service sends it. Fields that aren't declared here are passed on
 * unchanged.
 */

export const ACTOR_PHASES = ['idle', 'running', 'stopping', 'blocked', 'closed'] as const;
export type ActorPhase = (typeof ACTOR_PHASES)[number];

export const ACTOR_COMMAND_KINDS = ['send', 'interrupt', 'cancel', 'promote_interrupt'] as const;
export type ActorCommandKind = (typeof ACTOR_COMMAND_KINDS)[number];

export const isActorPhase = (value: unknown): value is ActorPhase =>
  (ACTOR_PHASES as readonly unknown[]).includes(value);

export interface ActorCommandMetadata {
  model_selection?: ModelSelection | null;
  attachment_filenames?: string[];
  context_pills?: unknown[];
  default_coding_executor?: string | null;
  preparation_elapsed_ms?: number;
  /** The command whose turn the user wants to repeat. */
  retry_of_command_id?: string;
  /** The expected source of payment for the model, such as `wallet`. Only set if “Auto” chose the model. */
  routing_expected_funding_kind?: string;
  routing_expected_credential_provider?: string;
  routing_classifier?: string;
  routing_parent_decision_id?: string;
  /** The origin of a command that no user has sent: `delegation_completion` or `background_progress`. */
  actor_origin?: string;
  /** The turn that started the subagent. Only set for commands that report the result of a subagent. */
  request_turn_id?: string;
  [key: string]: unknown;
}

export interface ActorCommand {
  command_id: string;
  conversation_id: string;
  kind: ActorCommandKind;
  author_id: string;
  content: string;
  created_at?: string;
  expected_active_command_id?: string | null;
  target_command_id?: string | null;
  metadata: ActorCommandMetadata;
}

/** A part of an agent's response. The structure of `data` depends on `type`. */
export interface SnapshotUnit {
  type: string;
  data: Record<string, unknown>;
}

export interface ActorSnapshotMetadata {
  routing_decision?: unknown;
  stop_phase?: 'stopping' | 'cleanup_pending' | 'reconciling';
  stop_recovery_message?: string;
  funding_mode?: string;
  [key: string]: unknown;
}

export interface ActorSnapshot {
  conversation_id: string;
  command_id: string;
  execution_sequence: number;
  user_message_id: string;
  assistant_message_id: string;
  status: 'pending' | 'streaming' | 'completed' | 'interrupted' | 'canceled' | 'failed';
  units: SnapshotUnit[];
  error?: string | null;
  metadata?: ActorSnapshotMetadata;
  updated_at: string;
  actor_cursor: { incarnation: number; revision: number };
  message_revision: number;
}

export interface ActorCommandRecord {
  command: ActorCommand;
  actor_sequence: number;
  execution_sequence: number | null;
  state: 'pending' | 'processing' | 'processed' | 'interrupted' | 'canceled' | 'failed';
  user_message_id: string;
  assistant_message_id: string;
  interrupt_reserved: boolean;
  interrupt_deferred?: boolean;
  delivered_to_command_id?: string | null;
  /** The user who removed the command from the queue, if it was removed. */
  canceled_by?: string;
  latest_promotion_outcome?: { applied: boolean; actor_sequence: number } | null;
  snapshot: ActorSnapshot | null;
  turn_started_at?: string | null;
  turn_elapsed_ms?: number | null;
}

export interface ActorControl {
  protocol_version: 1;
  conversation_id: string;
  revision: number;
  phase: ActorPhase;
  active_command_id: string | null;
  pending_command_ids: string[];
  reserved_interrupt_command_id?: string | null;
}

export interface ActorProjection {
  protocol_version: 1;
  conversation_id: string;
  kind: 'checkpoint' | 'scoped_checkpoint' | 'frame';
  prev_revision?: number | null;
  has_more: boolean;
  commands: ActorCommandRecord[];
  control: ActorControl;
}

/** The cloud service's response to a new command. */
export interface CommandReceipt {
  duplicate: boolean;
  stored: Omit<ActorCommandRecord, 'snapshot'> & {
    latest_snapshot: ActorSnapshot | null;
    promotion_applied?: boolean;
  };
}
