/*
 * Translates the numeric states of the agent runtime and its backend session into fixed words,
 * using one switch for each enum, where a number without its own case gets the word for the
 * earliest state.
 */
import { BackendSessionPhase, RuntimeLifecycleStatus } from './generated/vostrel/local_runtime';

export type LifecycleStatusText = 'starting' | 'ready' | 'stopping';

export type BackendSessionPhaseText =
  | 'unconfigured'
  | 'authenticating'
  | 'connecting'
  | 'registering'
  | 'ready'
  | 'reconnecting'
  | 'auth_required'
  | 'unavailable'
  | 'stopping';

/** Returns the text for a status. Unknown values, such as those of a newer runtime, become "starting". */
export function lifecycleStatus(status: RuntimeLifecycleStatus): LifecycleStatusText {
  switch (status) {
    case RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_READY:
      return 'ready';
    case RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_STOPPING:
      return 'stopping';
    // Also covers the enum's own starting and unspecified values, so 0, 1 and 4 all give
    // "starting".
    default:
      return 'starting';
  }
}

/**
 * Phases without a case, including 0 and numbers that this enum doesn't know, become
 * "unconfigured". A new phase therefore needs both a case here and a word in
 * BackendSessionPhaseText, or it is reported as "unconfigured".
 */
export function backendSessionPhase(phase: BackendSessionPhase): BackendSessionPhaseText {
  switch (phase) {
    case BackendSessionPhase.BACKEND_SESSION_PHASE_AUTHENTICATING:
      return 'authenticating';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_CONNECTING:
      return 'connecting';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_REGISTERING:
      return 'registering';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_READY:
      return 'ready';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_RECONNECTING:
      return 'reconnecting';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_AUTH_REQUIRED:
      return 'auth_required';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_UNAVAILABLE:
      return 'unavailable';
    case BackendSessionPhase.BACKEND_SESSION_PHASE_STOPPING:
      return 'stopping';
    default:
      return 'unconfigured';
  }
}
