import { isRecord } from '../../../../base/common/is-record';

/** The cloud service answered, and refused: whatever words a screen has for it, the status is there. */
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

/** The sign-in cannot be renewed for the moment; nothing was sent. */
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

/** What was asked about is not there, or not any more. */
export const isNotFound = (error: unknown): boolean =>
  error instanceof ApiResponseError && error.status === 404;

const HAS_NO_TIME = [408, 429];

/** The service has made up its mind: to ask again would bring the same. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof ApiResponseError && error.status < 500 && !HAS_NO_TIME.includes(error.status);

const nonEmptyText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** Reads the service's own words of a refusal, whichever of its forms they come in. */
export async function readApiError(response: Response): Promise<ApiResponseError> {
  const body = (await response.json().catch(() => null)) as {
    error?: unknown;
    detail?: unknown;
  } | null;
  const refusal = body?.error ?? body?.detail;
  const record = isRecord(refusal) ? refusal : null;
  const message = nonEmptyText(record ? record.message : refusal);
  return new ApiResponseError(
    message ?? `HTTP ${response.status}: ${response.statusText}`,
    response.status,
    nonEmptyText(record?.code) ?? nonEmptyText(record?.error_code),
  );
}

/** What a read says that nobody has answered in time. */
export const READ_TIMED_OUT = 'Cloud read timed out.';
