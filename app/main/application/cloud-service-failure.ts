import type { Unsubscribe } from '../../shell';
import { describeRuntimeProcessFailure } from '../backend/missing-requirement';

export interface CloudServiceFailureMonitor {
  /** Returns why the local cloud service can't be started again, or null if no failure is known. */
  current: () => string | null;
  stop: Unsubscribe;
}

/** Tracks failures of the local cloud service, which the start script reports in messages to this process. */
export function createCloudServiceFailureMonitor(): CloudServiceFailureMonitor {
  let failure: string | null = null;
  const readMessage = (message: { cloudServiceFailure?: string | null }) => {
    if (message.cloudServiceFailure === undefined) return;
    failure =
      message.cloudServiceFailure && describeRuntimeProcessFailure(message.cloudServiceFailure);
  };
  process.on('message', readMessage);
  return { current: () => failure, stop: () => void process.off('message', readMessage) };
}
