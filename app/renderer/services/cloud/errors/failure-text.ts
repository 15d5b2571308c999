import { SERVICE_UNREACHABLE } from '../../../../shared/user-messages';
import { READ_TIMED_OUT, TransientAuthenticationError } from '../../session/api-error';
import { isNetworkError } from './file-preview-error';

/** The service has said nothing: asking again may help. */
export const isUnanswered = (error: unknown): boolean =>
  isNetworkError(error) ||
  error instanceof TransientAuthenticationError ||
  (error as Error | undefined)?.name === 'TimeoutError' ||
  (error as Error | undefined)?.message === READ_TIMED_OUT;

/** What the user reads of a failure: the browser's own words for a lost connection mean nothing. */
export function failureText(error: unknown, fallback: string): string {
  if (isUnanswered(error)) return SERVICE_UNREACHABLE;
  return (error instanceof Error && error.message) || fallback;
}
