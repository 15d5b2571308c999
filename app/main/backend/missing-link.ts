import { EXITED, TIMED_OUT } from 'vostrel-sidecar-runtime/services/sidecar-failures';
import type { SidecarRuntimeStatus } from 'vostrel-sidecar-runtime/services/sidecar-runtime-status';
import type { SidecarStatusSnapshot } from 'vostrel-sidecar-runtime/services/sidecar-supervisor';
import type { MissingLink } from '../../shared/channels/backend';
import { DISK_FULL, isAboutFullDisk } from '../../shared/ipc-failure';
import { ALREADY_EXPIRED } from './host-actions/host-action-credential';
import type { HostActionResponderStatus } from './host-actions/host-action-nats-supervisor';

const LONGEST_WORDS = 200;

/** Why the runtime's process is not there, for somebody who has never heard of processes. */
export function processFailure(lastError: string): string {
  if (isAboutFullDisk(lastError)) return DISK_FULL;
  const refusal = /^spawn .*?\b(E[A-Z]+)$/.exec(lastError)?.[1];
  if (refusal === 'ENOENT') return 'It is missing. Install Vostrel again.';
  if (refusal) return `This computer refuses to start it (${refusal}).`;
  if (lastError.startsWith(TIMED_OUT)) return 'It does not answer in time.';
  const ending = lastError.startsWith(EXITED) ? lastError.slice(EXITED.length) : null;
  const [, code, written] = /^ (\w+):?(.*)$/s.exec(ending ?? '') ?? [];
  // The last line of what it wrote says most.
  const words = (written ?? lastError).trim().split('\n').at(-1);
  if (words) return words.slice(0, LONGEST_WORDS);
  return code === 'null' ? 'Something on this computer ended it.' : `It ended with code ${code}.`;
}

/** Credentials are new when they come: only a wrong clock takes them for old ones. */
const operationsFailure = (lastError: string | null) =>
  lastError === ALREADY_EXPIRED
    ? 'The clock of this computer is ahead. Set it to the right time.'
    : lastError;

export interface LinkFacts {
  process: Pick<SidecarStatusSnapshot, 'status' | 'lastError'>;
  /** What the process still lacks; null once it has its folders and its configuration. */
  preparation: MissingLink | null;
  report: Pick<SidecarRuntimeStatus, 'phase' | 'attempt' | 'reasonCode'> | null;
  /** Null while this computer takes no operations at all. */
  hostActions: Pick<HostActionResponderStatus, 'available' | 'lastError'> | null;
}

/** Of all that agents need on this computer, the first that is not there: the rest waits for it. */
export function firstMissingLink(facts: LinkFacts): MissingLink | null {
  const { process, preparation, report, hostActions } = facts;
  const missing = (name: MissingLink['name'], reason: string | null, hasFailed = reason !== null) =>
    ({ name, hasFailed, reason }) satisfies MissingLink;
  if (process.status !== 'ready') {
    return missing('runtime', process.lastError && processFailure(process.lastError));
  }
  if (preparation) return preparation;
  if (report?.phase !== 'ready') {
    const hasFailed = Boolean(report && (report.attempt > 1 || report.reasonCode));
    return missing('cloud-service', null, hasFailed);
  }
  if (hostActions?.available === false) {
    return missing('host-operations', operationsFailure(hostActions.lastError));
  }
  return null;
}
