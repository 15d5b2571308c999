/*
 * Wraps failures to load content in one error type and decides whether a retry makes sense:
 * network failures are retryable, others aren't.
 */
import { SERVICE_UNREACHABLE } from '../../../../shared/user-messages';

/** The error for a file or attachment whose content couldn't be loaded. */
export class FilePreviewError extends Error {
  override readonly name = 'FilePreviewError';
  readonly code?: string;
  readonly retryable?: boolean;

  constructor(message: string, facts: { code?: string; retryable?: boolean } = {}) {
    super(message);
    this.code = facts.code;
    this.retryable = facts.retryable;
  }
}

/**
 * Runtimes word a failed `fetch` differently, so several phrasings are matched, regardless of
 * case.
 */
const NETWORK_MESSAGE =
  /failed to fetch|fetch failed|load failed|network ?error|network request failed/i;

/**
 * `fetch` rejects with a TypeError if the connection fails, so that type counts whatever its
 * message says.
 */
export function isNetworkError(error: unknown): boolean {
  return (
    error instanceof TypeError ||
    (error instanceof Error &&
      (error.name === 'NetworkError' ||
        error.message === SERVICE_UNREACHABLE ||
        NETWORK_MESSAGE.test(error.message)))
  );
}

export function toFilePreviewError(error: unknown): FilePreviewError {
  // An error that is already converted keeps its own code and `retryable` value.
  if (error instanceof FilePreviewError) return error;
  const message = (error instanceof Error && error.message) || 'Failed to load attachment';
  return isNetworkError(error)
    ? new FilePreviewError(message, { code: 'ERR_ATTACHMENT_CONTENT_NETWORK', retryable: true })
    : new FilePreviewError(message, { code: 'ERR_ATTACHMENT_CONTENT_FETCH', retryable: false });
}
