import { SERVICE_AWAY } from '../../shared/sentences';

/** Throws an error with a message for the user, which replaces the runtime's own "fetch failed". */
export function serviceAway(cause: unknown): never {
  throw new Error(SERVICE_AWAY, { cause });
}
