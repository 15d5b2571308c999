/** Where the move of a conversation's work between this computer and the cloud stands. */
export type RuntimeHandoffPhase =
  | 'idle'
  | 'securing'
  | 'cloud_queued'
  | 'allocating'
  | 'restoring'
  | 'snapshotting'
  | 'provisioning'
  | 'starting'
  | 'syncing'
  | 'rebinding'
  | 'active_cloud'
  | 'resuming_local'
  | 'failed';

export type HandoffDirection = 'to_cloud' | 'to_local';

/** The commit that holds the work, and the branch that it is on. */
export interface HandoffRevision {
  /** On GitHub its full name, on Vostrel Git its path. */
  repository: string;
  branch: string;
  /** Where a pull request would go; branches that the cloud has made for itself have none. */
  base_branch?: string;
  sha: string;
  author_name: string;
  author_email: string;
}

/** The cloud service's record of a conversation's last move: it alone decides who works on it. */
export interface RuntimeHandoffStatus {
  conversation_id: string;
  /** Every call of one move names it. */
  handoff_id?: string | null;
  phase: RuntimeHandoffPhase;
  direction?: HandoffDirection | null;
  protocol_version?: number;
  strict_actor_placement?: boolean;
  runtime_connected?: boolean;
  /** "waking", "stopping", "degraded"; anything else is a pause. */
  cloud_runtime_state?: string | null;
  /** "daytona" has to be woken before a return. */
  runtime_provider?: string | null;
  status_message?: string | null;
  safe_to_close?: boolean;
  origin?: unknown;
  failure_reason?: string | null;
  recovery_required?: boolean;
  /** An older session in the cloud can't return before it has been recovered. */
  migration_required?: boolean;
  compatibility_message?: string | null;
  git_revision?: HandoffRevision | null;
  source_transport?: 'github' | 'forgejo' | null;
  /** The project on Vostrel Git. */
  forge_project_id?: string | null;
  warnings?: unknown;
}

/** What the cloud service can do for a move; whatever it doesn't name, it can't. */
export interface RuntimeHandoffReadiness {
  ready: boolean;
  protocol_version?: number;
  strict_actor_placement?: boolean;
  branch_preserving_handoff?: boolean;
  github_only_handoff?: boolean;
  codex_auth_handoff?: boolean;
  selected_model_warmup?: boolean;
  automatic_project_config?: boolean;
  preparation_context?: boolean;
  managed_forge_handoff?: boolean;
  github_credential_handoff?: boolean;
  cloud_first_local_checkout?: boolean;
  worker_ready?: boolean;
  requires_user_auth?: boolean;
  repairing?: boolean;
  reason?: string | null;
}

/** How the sandbox of a conversation fares. */
export interface CloudActivity {
  ready?: boolean;
  state?: string;
  failure_reason?: string | null;
}

interface Move {
  phase: RuntimeHandoffPhase | null;
  direction?: HandoffDirection | null;
}

export const RUNTIME_HANDOFF_PROTOCOL_VERSION = 3;
const SETTLED_PHASES = new Set<RuntimeHandoffPhase>(['idle', 'active_cloud', 'failed']);

export const INCOMPATIBLE_CLOUD =
  'Cloud runtime requires a compatible Vostrel backend. Update the backend before continuing.';

export const isHandoffInFlight = ({ phase }: Move): boolean =>
  phase !== null && !SETTLED_PHASES.has(phase);

/** A return to this computer that failed leaves the work in the cloud. */
export const isCloudAuthority = ({ phase, direction }: Move): boolean =>
  phase === 'active_cloud' || (phase === 'failed' && direction === 'to_local');

export const isReturned = ({ phase, direction }: Move): boolean =>
  phase === 'idle' && direction === 'to_local';

/** Without it this computer and the cloud could both take a conversation's prompts. */
export const supportsStrictActorPlacement = (
  cloud: Pick<RuntimeHandoffStatus, 'protocol_version' | 'strict_actor_placement'>,
): boolean =>
  cloud.protocol_version === RUNTIME_HANDOFF_PROTOCOL_VERSION &&
  cloud.strict_actor_placement === true;

/** How long to wait between two questions whether a sandbox is awake. */
export const CLOUD_WAKE = {
  deadlineMs: 22 * 60_000,
  firstDelayMs: 1000,
  longestDelayMs: 10_000,
};

/** The sandbox won't wake by itself; null while it still may. */
export const wakeFailure = ({ state, failure_reason }: CloudActivity): string | null =>
  state === 'suspended' || state === 'degraded' ? (failure_reason ?? null) : null;
