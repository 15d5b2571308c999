import { processFailure } from '../backend/missing-link';

/** Answers why the local cloud service does not start again, which the start script knows. */
export function followCloudServiceFailure(): () => string | null {
  let failure: string | null = null;
  process.on('message', (message: { cloudServiceFailure?: string | null }) => {
    if (message.cloudServiceFailure === undefined) return;
    failure = message.cloudServiceFailure && processFailure(message.cloudServiceFailure);
  });
  return () => failure;
}
