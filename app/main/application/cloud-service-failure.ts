import type { Unsubscribe } from '../../shell';
import { describeRuntimeProcessFailure } from '../backend/missing-requirement';

export interface CloudServiceFailureMonitor {
  /** Returns why the local cloud service can't be started again, or null if no failure is known. */
  current: () => string | null;
  stop: Unsubscribe;
}

/**
 * Tracks failures of the cloud service when it runs on this computer. The start script reports them to this process.
 */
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
