/** The progress of moving a chat between this computer and the cloud. */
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

/** The commit that contains the chat's work, and its branch. */
export interface HandoffRevision {
  /** The repository's full name on GitHub, or its path on Vostrel Git. */
  repository: string;
  branch: string;
  /**
   * The branch into which a pull request from `branch` would be merged. Missing if the cloud created `branch` for a
   * chat that had no branch.
   */
  base_branch?: string;
  sha: string;
  author_name: string;
  author_email: string;
}

/** The cloud service's record of a chat's last handoff. It alone determines where the chat's agent runs. */
export interface RuntimeHandoffStatus {
  conversation_id: string;
  /** Identifies the handoff in all requests that belong to it. */
  handoff_id?: string | null;
  phase: RuntimeHandoffPhase;
  direction?: HandoffDirection | null;
  protocol_version?: number;
  strict_actor_placement?: boolean;
  runtime_connected?: boolean;
  /** The state of the sandbox: "waking", "stopping" or "degraded". With any other value, the sandbox is paused. */
  cloud_runtime_state?: string | null;
  /**
   * The provider of the sandbox. If it is "daytona", the sandbox must be woken before the chat can return to this
   * computer.
   */
  runtime_provider?: string | null;
  status_message?: string | null;
  safe_to_close?: boolean;
  origin?: unknown;
  failure_reason?: string | null;
  recovery_required?: boolean;
  migration_required?: boolean;
  compatibility_message?: string | null;
  git_revision?: HandoffRevision | null;
  source_transport?: 'github' | 'forgejo' | null;
  /** The id of the project on Vostrel Git. */
  forge_project_id?: string | null;
  warnings?: unknown;
}

/** The handoff features that the cloud service supports. Those that are absent are not supported. */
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

/** The state of a chat's sandbox. */
export interface CloudActivity {
  ready?: boolean;
  state?: string;
  failure_reason?: string | null;
}

interface HandoffState {
  phase: RuntimeHandoffPhase | null;
  direction?: HandoffDirection | null;
}

export const RUNTIME_HANDOFF_PROTOCOL_VERSION = 3;
const SETTLED_PHASES = new Set<RuntimeHandoffPhase>(['idle', 'active_cloud', 'failed']);

export const INCOMPATIBLE_CLOUD =
  'Cloud runtime requires a compatible Vostrel backend. Update the backend before continuing.';

export const isHandoffInFlight = ({ phase }: HandoffState): boolean =>
  phase !== null && !SETTLED_PHASES.has(phase);

/** Returns whether the chat's work is in the cloud. This includes chats whose return to this computer has failed. */
export const isCloudAuthority = ({ phase, direction }: HandoffState): boolean =>
  phase === 'active_cloud' || (phase === 'failed' && direction === 'to_local');

export const isMoveFromCloudToComputerComplete = ({ phase, direction }: HandoffState): boolean =>
  phase === 'idle' && direction === 'to_local';

/**
 * Returns whether the cloud service prevents this computer and the cloud from running the same chat at the same time.
 */
export const supportsStrictActorPlacement = (
  cloud: Pick<RuntimeHandoffStatus, 'protocol_version' | 'strict_actor_placement'>,
): boolean =>
  cloud.protocol_version === RUNTIME_HANDOFF_PROTOCOL_VERSION &&
  cloud.strict_actor_placement === true;

/**
 * The intervals at which the application checks whether a sandbox has woken up, and the time after which it gives up.
 */
export const CLOUD_WAKE = {
  deadlineMs: 22 * 60_000,
  firstDelayMs: 1000,
  longestDelayMs: 10_000,
};

/** Returns why the sandbox can't wake up, or null if it may still wake up. */
export const getReasonWhyCloudSandboxCannotResume = ({
  state,
  failure_reason,
}: CloudActivity): string | null =>
  state === 'suspended' || state === 'degraded' ? (failure_reason ?? null) : null;
