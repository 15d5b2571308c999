import type {
  BackendStatus,
  MissingRequirement,
  RuntimePhase,
} from '../../../shared/channels/backend';

/** The status of the agent runtime on this computer, as the window sees it. */
export interface LocalRuntimeStatus {
  status: 'starting' | 'connected' | 'reconnecting' | 'disconnected';
  phase: RuntimePhase;
  attempt: number;
  error: string | null;
  reasonCode: string | null;
  retryable: boolean;
  sessionActive: boolean;
  /** Whether prompts can be sent. This is possible even while the runtime reconnects to the cloud service. */
  canAttemptSend: boolean;
  /** The first requirement for running agents that isn't met, or null if all are met. */
  missing: MissingRequirement | null;
}

/** Returns the status that applies until the main process has reported one. */
export const initialLocalRuntimeStatus = (sessionId: string | null): LocalRuntimeStatus => ({
  status: 'starting',
  phase: sessionId ? 'starting' : 'unconfigured',
  attempt: 0,
  error: null,
  reasonCode: null,
  retryable: true,
  sessionActive: Boolean(sessionId),
  canAttemptSend: false,
  missing: null,
});

/**
 * Converts the main process's status to the one that the window shows. If the runtime was ready before, "starting"
 * becomes "reconnecting".
 */
export function deriveLocalRuntimeStatus(
  sessionId: string | null,
  backend: BackendStatus,
  wasReady: boolean,
): LocalRuntimeStatus {
  const { runtimePhase: phase, runtimeAttempt: attempt } = backend;
  const common = {
    phase,
    attempt,
    error: backend.runtimeError,
    reasonCode: backend.runtimeReasonCode,
    retryable: backend.runtimeRetryable,
    missing: backend.missingLink,
  };
  if (!sessionId || !backend.sessionActive) {
    return { ...common, status: 'starting', sessionActive: false, canAttemptSend: false };
  }
  if (backend.runtimeConnected) {
    return {
      ...common,
      status: 'connected',
      error: null,
      reasonCode: null,
      retryable: false,
      sessionActive: true,
      canAttemptSend: true,
    };
  }
  const hasWorked = wasReady || backend.runtimeLastReadyAt || phase === 'reconnecting';
  let status: LocalRuntimeStatus['status'] = hasWorked ? 'reconnecting' : 'starting';
  const isPermanent = !common.retryable || common.reasonCode === 'account_disabled';
  // Whether the user has to do something. All other problems are resolved automatically.
  const needsUser = phase === 'auth_required' || (phase === 'unavailable' && isPermanent);
  if (needsUser) status = 'disconnected';
  return {
    ...common,
    status,
    sessionActive: true,
    canAttemptSend: backend.runtimePromptSubmissionAvailable,
  };
}

export type RuntimeEvent = { type: 'lost' | 'status-unknown' | 'no-bridge' };

/** Returns the status of the agent runtime after an event. */
export function applyRuntimeEvent(
  current: LocalRuntimeStatus,
  sessionId: string | null,
  event: RuntimeEvent,
): LocalRuntimeStatus {
  switch (event.type) {
    case 'lost': {
      // Whether the runtime is still starting. A runtime that was never ready can't be reconnecting.
      const isStarting = !sessionId || current.status === 'starting';
      return {
        ...current,
        status: isStarting ? 'starting' : 'reconnecting',
        phase: 'reconnecting',
        canAttemptSend: false,
        error: null,
        retryable: true,
      };
    }
    // The request for the runtime's status has failed.
    case 'status-unknown':
      return {
        ...initialLocalRuntimeStatus(sessionId),
        status: sessionId ? 'disconnected' : 'starting',
      };
    // The page runs without the desktop application, so there is no local runtime to wait for.
    case 'no-bridge':
      return {
        ...initialLocalRuntimeStatus(sessionId),
        status: sessionId ? 'connected' : 'disconnected',
      };
  }
}
