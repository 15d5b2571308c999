import { SERVICE_AWAY } from '../../shared/sentences';

/** Takes the place of the runtime's own "fetch failed" where the user reads the message. */
export function serviceAway(cause: unknown): never {
  throw new Error(SERVICE_AWAY, { cause });
}
