import { isRecord } from '../../../../base/common/is-record';

/**
 * The error for a response in which the cloud service refused a request. Callers that show their own message can still
 * use the status.
 */
export class ApiResponseError extends Error {
  override readonly name: string = 'ApiResponseError';

  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
    readonly retryable?: boolean,
  ) {
    super(message);
  }
}

/** The error for a request that wasn't sent, because the access token can't be renewed at the moment. */
export class TransientAuthenticationError extends Error {
  override readonly name = 'TransientAuthenticationError';
  readonly code = 'authentication_temporarily_unavailable';
  readonly retryable = true;

  constructor(readonly retryAt: number | null) {
    super('The connection was interrupted while refreshing authentication. Please retry shortly.');
  }
}

export function isAuthRejection(error: unknown): boolean {
  return error instanceof ApiResponseError && (error.status === 401 || error.status === 403);
}

/** Returns whether the requested item doesn't exist, or not anymore. */
export const isNotFound = (error: unknown): boolean =>
  error instanceof ApiResponseError && error.status === 404;

const RETRYABLE_STATUSES = [408, 429];

/** Returns whether the service refused the request for a reason that a retry wouldn't change. */
export const isNonRetryableApiError = (error: unknown): boolean =>
  error instanceof ApiResponseError &&
  error.status < 500 &&
  !RETRYABLE_STATUSES.includes(error.status);

const nonEmptyText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** Creates an error with the message from the response, which may be in one of several formats. */
export async function readApiError(response: Response): Promise<ApiResponseError> {
  const body = (await response.json().catch(() => null)) as {
    error?: unknown;
    detail?: unknown;
  } | null;
  const details = body?.error ?? body?.detail;
  // The service sends either only the message, or an object that contains it.
  const fields = isRecord(details) ? details : { message: details };
  const { status, statusText } = response;
  const message = nonEmptyText(fields.message) ?? `HTTP ${status}: ${statusText}`;
  const code = nonEmptyText(fields.code) ?? nonEmptyText(fields.error_code);
  return new ApiResponseError(message, status, code);
}

/** The message of the error for a read request that took too long. */
export const READ_TIMED_OUT = 'Cloud read timed out.';
