import type { AppUpdateError } from '../../shared/channels/updates';

export const UPDATE_DOWNLOAD_FAILURE_CODE = 'update_download_failed';
export const MANUAL_AUTH_REQUIRED = 'update_manual_auth_required';

const NEEDS_SIGN_IN = ['sign in', 'unauthorized', 'forbidden', '401', '403'];

/** An error with an error code, which tells whether trying again can help. */
export class UpdateError extends Error {
  constructor(
    message: string,
    readonly code: string,
    readonly retryable = true,
  ) {
    super(message);
  }
}

function getMessage(error: unknown): string {
  const message = error instanceof Error ? error.message : error;
  return typeof message === 'string' && message.trim() ? message : 'Update check failed.';
}

/**
 * Converts an update failure into the error that the window shows. The error is marked as recoverable, unless the user
 * has to sign in first.
 */
export function classifyUpdateError(
  error: unknown,
  code = 'update_transient_failure',
): AppUpdateError {
  const message = getMessage(error);
  if (error instanceof UpdateError && error.retryable) {
    return { code: error.code, message, recoverable: true };
  }
  const words = message.toLowerCase();
  const needsSignIn = NEEDS_SIGN_IN.some((word) => words.includes(word));
  return { code: needsSignIn ? MANUAL_AUTH_REQUIRED : code, message, recoverable: !needsSignIn };
}
