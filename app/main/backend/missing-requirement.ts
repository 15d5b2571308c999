import {
  SIDECAR_EXITED_PREFIX,
  TIMED_OUT_PREFIX,
} from 'vostrel-sidecar-runtime/services/sidecar-failure-messages';
import type { SidecarRuntimeStatus } from 'vostrel-sidecar-runtime/services/sidecar-runtime-status';
import type { SidecarStatusSnapshot } from 'vostrel-sidecar-runtime/services/sidecar-supervisor';
import type { MissingRequirement } from '../../shared/channels/backend';
import { DISK_FULL, isLocalDiskFullMessage } from '../../shared/ipc-failure';
import { ALREADY_EXPIRED } from './host-actions/host-action-credential';
import type { HostActionResponderStatus } from './host-actions/host-action-nats-supervisor';

const MAX_MESSAGE_LENGTH = 200;

/**
 * Explains to the user why the agent runtime isn't running. If the cause is unknown, returns the last line of the
 * program's output, or its exit code.
 */
export function describeRuntimeProcessFailure(lastError: string): string {
  if (isLocalDiskFullMessage(lastError)) return DISK_FULL;
  const startError = /^spawn .*?\b(E[A-Z]+)$/.exec(lastError)?.[1];
  if (startError === 'ENOENT') return 'A program file is missing. Reinstall Vostrel.';
  if (startError) return `The operating system reported the error ${startError}.`;
  if (lastError.startsWith(TIMED_OUT_PREFIX)) return 'The program took too long to start.';
  const hasExited = lastError.startsWith(SIDECAR_EXITED_PREFIX);
  const exitDetails = hasExited ? lastError.slice(SIDECAR_EXITED_PREFIX.length) : '';
  // Matches the exit code and the output, for example " 1: No module named x".
  const exit = /^ (?<code>\w+):?(?<output>.*)$/s.exec(exitDetails)?.groups;
  const output = exit?.output ?? lastError;
  // Uses only the last line of the output, which is usually the most informative one.
  const lastLine = output.trim().split('\n').at(-1);
  if (lastLine) return lastLine.slice(0, MAX_MESSAGE_LENGTH);
  return exit?.code === 'null'
    ? 'The program was stopped by the system or by another program.'
    : `The program exited with code ${exit?.code}.`;
}

/**
 * Explains to the user why host actions aren't available. If even new credentials seem to have expired, the computer's
 * clock must be wrong.
 */
const describeHostActionFailure = (lastError: string | null) =>
  lastError === ALREADY_EXPIRED
    ? 'This computer’s clock is ahead. Set it to the correct time.'
    : lastError;

export interface RequirementStates {
  process: Pick<SidecarStatusSnapshot, 'status' | 'lastError'>;
  /** What the runtime's process is still waiting for: its project folders or its configuration. Null if it has both. */
  preparation: MissingRequirement | null;
  report: Pick<SidecarRuntimeStatus, 'phase' | 'attempt' | 'reasonCode'> | null;
  /** The status of host actions (operations requested through the cloud service). Null if they are disabled here. */
  hostActions: Pick<HostActionResponderStatus, 'available' | 'lastError'> | null;
}

/**
 * Returns the first unmet requirement for running agents on this computer, or null if all are met. The requirements are
 * checked in order, because each one depends on the previous ones.
 */
export function findMissingRequirement(states: RequirementStates): MissingRequirement | null {
  const { process, preparation, report, hostActions } = states;
  const createRequirement = (
    name: MissingRequirement['name'],
    reason: string | null,
    hasFailed = reason !== null,
  ) => ({ name, hasFailed, reason }) satisfies MissingRequirement;
  if (process.status !== 'ready') {
    return createRequirement(
      'runtime',
      process.lastError && describeRuntimeProcessFailure(process.lastError),
    );
  }
  if (preparation) return preparation;
  if (report?.phase !== 'ready') {
    const hasFailed = Boolean(report && (report.attempt > 1 || report.reasonCode));
    return createRequirement('cloud-service', null, hasFailed);
  }
  if (hostActions?.available === false) {
    return createRequirement('host-operations', describeHostActionFailure(hostActions.lastError));
  }
  return null;
}
