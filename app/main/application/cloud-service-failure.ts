import type { Unsubscribe } from '../../shell';
import { processFailure } from '../backend/missing-link';

export interface CloudServiceFailure {
  /** Why the local cloud service does not start again; null while nothing is known against it. */
  current: () => string | null;
  stop: Unsubscribe;
}

/** The start script starts that service, and says when it fails. */
export function followCloudServiceFailure(): CloudServiceFailure {
  let failure: string | null = null;
  const hear = (message: { cloudServiceFailure?: string | null }) => {
    if (message.cloudServiceFailure === undefined) return;
    failure = message.cloudServiceFailure && processFailure(message.cloudServiceFailure);
  };
  process.on('message', hear);
  return { current: () => failure, stop: () => void process.off('message', hear) };
}
