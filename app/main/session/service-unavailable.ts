import { SERVICE_UNREACHABLE } from '../../shared/user-messages';

/** Throws an error with a message for the user, which replaces the runtime's own "fetch failed". */
export function throwServiceUnavailable(cause: unknown): never {
  throw new Error(SERVICE_UNREACHABLE, { cause });
}
