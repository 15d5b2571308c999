import { SERVICE_UNREACHABLE } from '../../../../shared/user-messages';
import { READ_TIMED_OUT, TransientAuthenticationError } from '../../session/api-error';
import { isNetworkError } from './file-preview-error';

/** Returns whether the error means that the service didn't respond. In this case, a retry may help. */
export const isNoResponseError = (error: unknown): boolean =>
  isNetworkError(error) ||
  error instanceof TransientAuthenticationError ||
  (error as Error | undefined)?.name === 'TimeoutError' ||
  (error as Error | undefined)?.message === READ_TIMED_OUT;

/**
 * Returns the message to show for an error. Replaces the browser's own message for a lost connection, which users
 * wouldn't understand.
 */
export function getFailureMessage(error: unknown, fallback: string): string {
  if (isNoResponseError(error)) return SERVICE_UNREACHABLE;
  return (error instanceof Error && error.message) || fallback;
}
