import { SERVICE_AWAY } from '../../../../shared/sentences';
import { TransientAuthenticationError } from '../../session/api-error';
import { isNetworkError } from './file-preview-error';

/** The service has said nothing: asking again may help. */
export const isUnanswered = (error: unknown): boolean =>
  isNetworkError(error) ||
  error instanceof TransientAuthenticationError ||
  (error as Error | undefined)?.name === 'TimeoutError';

/** What the user reads of a failure: the browser's own words for a lost connection mean nothing. */
export function failureText(error: unknown, fallback: string): string {
  if (isUnanswered(error)) return SERVICE_AWAY;
  return (error instanceof Error && error.message) || fallback;
}
