/*
 * Combines the session's state, the credential version and details of the process into one status
 * response. The session's phase is used twice: translated through a table for the backend session,
 * and reduced to ready or stopping for the process itself.
 */
import {
  BackendSessionPhase,
  RuntimeLifecycleStatus,
  type RuntimeStatusResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { AgentRuntime } from './agent-runtime';
import type { SessionPhase } from './cloud/cloud-session';

const READY = RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_READY;
const STOPPING = RuntimeLifecycleStatus.RUNTIME_LIFECYCLE_STATUS_STOPPING;

/**
 * The `Record` type requires an entry for each phase, so a new phase doesn't compile until it is
 * mapped here.
 */
const PHASES: Record<SessionPhase, BackendSessionPhase> = {
  unconfigured: BackendSessionPhase.BACKEND_SESSION_PHASE_UNCONFIGURED,
  connecting: BackendSessionPhase.BACKEND_SESSION_PHASE_CONNECTING,
  registering: BackendSessionPhase.BACKEND_SESSION_PHASE_REGISTERING,
  ready: BackendSessionPhase.BACKEND_SESSION_PHASE_READY,
  reconnecting: BackendSessionPhase.BACKEND_SESSION_PHASE_RECONNECTING,
  auth_required: BackendSessionPhase.BACKEND_SESSION_PHASE_AUTH_REQUIRED,
  unavailable: BackendSessionPhase.BACKEND_SESSION_PHASE_UNAVAILABLE,
  stopping: BackendSessionPhase.BACKEND_SESSION_PHASE_STOPPING,
};

/** Returns the state of this process in the form that the desktop expects. */
export function runtimeStatus(
  { session, credentials }: Pick<AgentRuntime, 'session' | 'credentials'>,
  socketPath: string,
): RuntimeStatusResponse {
  // The remaining fields of the state go into the response under their own names. They are spread
  // last, so a field with the same name as an earlier one would replace it.
  const { phase, runtimeId, generation, reasonCode, ...state } = session.state;
  return {
    status: phase === 'stopping' ? STOPPING : READY,
    pid: process.pid,
    socketPath,
    runtimeId,
    runtimeGeneration: generation,
    backendSessionPhase: PHASES[phase],
    reasonCode,
    credentialVersion: credentials.current.version,
    ...state,
  };
}
