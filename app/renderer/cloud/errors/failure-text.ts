import { isNetworkError } from './file-preview-error';

/** What the user reads of a failure: the browser's own words for a lost connection mean nothing. */
export function failureText(error: unknown, fallback: string): string {
  if (isNetworkError(error)) {
    return 'The cloud service cannot be reached. Check your connection and try again.';
  }
  return (error instanceof Error && error.message) || fallback;
}
