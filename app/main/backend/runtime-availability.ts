import type { SidecarRuntimeStatus } from 'vostrel-sidecar-runtime/services/sidecar-runtime-status';
import type {
  BackendStatus,
  HostActionsState,
  MissingRequirement,
  RuntimePhase,
} from '../../shared/channels/backend';

/** Identifies a session between the agent runtime and the cloud service. Each new session has a higher generation. */
export interface RuntimeSessionIdentity {
  runtimeId: string;
  generation: number;
}

/** Whether the agent runtime can be used now, and if not, the reason. */
export interface RuntimeAvailability {
  connected: boolean;
  /**
   * Whether the runtime accepts prompts. It does so even while its session with the cloud service is being restored.
   */
  promptSubmissionAvailable: boolean;
  reconnecting: boolean;
  sessionActive: boolean;
  sidecarStatus: BackendStatus['sidecarStatus'];
  phase: RuntimePhase;
  attempt: number;
  /** A message for the user. */
  lastError: string | null;
  retryable: boolean;
  reasonCode: string | null;
  nextRetryAt: string | null;
  lastReadyAt: string | null;
  hostActionsAvailable: boolean;
  hostActionsState: HostActionsState;
  hostActionsError: string | null;
  hostActionsNextRetryAt: string | null;
  missingLink: MissingRequirement | null;
}

export const DEFAULT_RUNTIME_AVAILABILITY: RuntimeAvailability = {
  connected: false,
  promptSubmissionAvailable: false,
  reconnecting: false,
  sessionActive: false,
  sidecarStatus: 'error',
  phase: 'unconfigured',
  attempt: 0,
  lastError: null,
  retryable: false,
  reasonCode: null,
  nextRetryAt: null,
  lastReadyAt: null,
  hostActionsAvailable: false,
  hostActionsState: 'idle',
  hostActionsError: null,
  hostActionsNextRetryAt: null,
  missingLink: null,
};

/** The reason code for a runtime that is waiting for new credentials, because the previous ones were rejected. */
export const CREDENTIAL_REFRESH_PENDING = 'credential_refresh_pending';

const RECOVERING: RuntimePhase[] = ['connecting', 'registering', 'reconnecting'];

/** Returns a message for the user about the runtime's connection, or null if the phase needs no explanation. */
function runtimeStatusMessage(
  phase: RuntimePhase,
  report: SidecarRuntimeStatus | null,
): string | null {
  switch (phase) {
    case 'auth_required':
      return 'Authentication is required to reconnect to Vostrel.';
    case 'unavailable':
      return report?.retryable
        ? 'The backend connection is unavailable and will keep retrying. Your draft has been preserved.'
        : 'The backend connection is unavailable. Your draft has been preserved.';
    case 'starting':
      return 'Starting the runtime.';
    default:
      return null;
  }
}

/**
 * Determines whether the agent runtime can be used, from the status of its process and its last report about the
 * connection to the cloud service.
 */
export function deriveRuntimeAvailability(
  sidecarStatus: BackendStatus['sidecarStatus'],
  lastReport: SidecarRuntimeStatus | null,
  sessionActive: boolean,
): RuntimeAvailability {
  const isProcessReady = sidecarStatus === 'ready';
  const report = isProcessReady ? lastReport : null;
  const isStarting = sidecarStatus === 'starting' || sidecarStatus === 'stopped';
  let phase: RuntimePhase = report?.phase ?? 'unconfigured';
  if (!isProcessReady) phase = isStarting ? 'starting' : 'unavailable';

  const connected = isProcessReady && phase === 'ready';
  const isRecovering = RECOVERING.includes(phase);
  const isConnecting = sidecarStatus === 'starting' || phase === 'authenticating' || isRecovering;
  const isInterrupted = isRecovering || phase === 'unavailable';
  // Whether the runtime is reconnecting by itself. It accepts prompts in the meantime.
  const willReconnect =
    isInterrupted && report?.retryable === true && report.reasonCode !== CREDENTIAL_REFRESH_PENDING;
  return {
    ...DEFAULT_RUNTIME_AVAILABILITY,
    connected,
    promptSubmissionAvailable: connected || (sessionActive && willReconnect),
    reconnecting: sessionActive && !connected && isConnecting,
    sessionActive,
    sidecarStatus,
    phase,
    attempt: report?.attempt ?? 0,
    lastError: runtimeStatusMessage(phase, report),
    retryable: report?.retryable ?? sidecarStatus === 'error',
    reasonCode: report?.reasonCode ?? null,
    nextRetryAt: report?.nextRetryAt ?? null,
    lastReadyAt: report?.lastReadyAt ?? null,
  };
}

/** Converts the runtime's availability to the form that the window receives. */
export function mapBackendStatus({
  ready = false,
  mode = 'unknown',
  runtime,
  missingLink = runtime?.missingLink ?? null,
}: {
  ready?: boolean;
  mode?: string;
  runtime?: RuntimeAvailability | null;
  missingLink?: MissingRequirement | null;
}): BackendStatus {
  const availability = runtime ?? DEFAULT_RUNTIME_AVAILABILITY;
  return {
    ready,
    mode,
    runtimeConnected: availability.connected,
    runtimePromptSubmissionAvailable: availability.promptSubmissionAvailable,
    runtimeReconnecting: availability.reconnecting,
    sessionActive: availability.sessionActive,
    sidecarStatus: availability.sidecarStatus,
    runtimePhase: availability.phase,
    runtimeAttempt: availability.attempt,
    runtimeError: availability.lastError,
    runtimeRetryable: availability.retryable,
    runtimeReasonCode: availability.reasonCode,
    runtimeNextRetryAt: availability.nextRetryAt,
    runtimeLastReadyAt: availability.lastReadyAt,
    hostActionsAvailable: availability.hostActionsAvailable,
    hostActionsState: availability.hostActionsState,
    hostActionsError: availability.hostActionsError,
    hostActionsNextRetryAt: availability.hostActionsNextRetryAt,
    missingLink,
  };
}
