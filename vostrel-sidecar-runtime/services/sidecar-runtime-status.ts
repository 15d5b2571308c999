/*
 * Converts the runtime's status message to the form that the application uses, with texts for the
 * two state codes and null for missing texts.
 */
import type { RuntimeStatusResponse } from '../proto/generated/vostrel/local_runtime';
import {
  type BackendSessionPhaseText,
  backendSessionPhase,
  type LifecycleStatusText,
  lifecycleStatus,
} from '../proto/runtime-status-texts';

/** The status of the runtime's process, and of its session with the cloud service. */
export interface SidecarRuntimeStatus {
  localStatus: LifecycleStatusText;
  pid: number;
  socketPath: string;
  runtimeId: string;
  runtimeGeneration: number;
  phase: BackendSessionPhaseText;
  /**
   * Null if the response contains an empty string. The same applies to `nextRetryAt` and
   * `lastReadyAt`.
   */
  reasonCode: string | null;
  retryable: boolean;
  attempt: number;
  nextRetryAt: string | null;
  credentialVersion: number;
  lastReadyAt: string | null;
}

/**
 * Uses `||` rather than `??` for the optional texts, because an empty string has to become null
 * too. The numbers are copied without a fallback, so an `attempt` of 0 stays 0.
 */
export const runtimeStatus = (response: RuntimeStatusResponse): SidecarRuntimeStatus => ({
  localStatus: lifecycleStatus(response.status),
  pid: response.pid,
  socketPath: response.socketPath,
  runtimeId: response.runtimeId,
  runtimeGeneration: response.runtimeGeneration,
  phase: backendSessionPhase(response.backendSessionPhase),
  reasonCode: response.reasonCode || null,
  retryable: response.retryable,
  attempt: response.attempt,
  nextRetryAt: response.nextRetryAt || null,
  credentialVersion: response.credentialVersion,
  lastReadyAt: response.lastReadyAt || null,
});
