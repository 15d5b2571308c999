import { SERVICE_UNREACHABLE } from '../../shared/user-messages';

/** Throws an error with a message for the user, instead of the technical “fetch failed” from Node.js. */
export function throwServiceUnavailable(cause: unknown): never {
  throw new Error(SERVICE_UNREACHABLE, { cause });
}
