import type { Context } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { isDiskFullMessageFromGit } from '../../base/common/full-disk';
import { getErrorMessage } from '../../base/common/message-of';
import { createDatabaseLockedError, isDatabaseLockedError } from './locked-database';
import { CloudError } from './service-module';

const UNEXPECTED = new CloudError(
  500,
  'internal_error',
  'An unexpected error occurred. Try again.',
  true,
);

const hasCode = (error: unknown, ...codes: string[]) =>
  codes.includes(String((error as { code?: unknown } | null)?.code));

export const isDiskFullError = (error: unknown) =>
  hasCode(error, 'SQLITE_FULL', 'ENOSPC') || isDiskFullMessageFromGit(getErrorMessage(error));

/**
 * Converts any error to one that may be sent to clients. Logs unexpected errors, because their messages aren't sent.
 */
function asCloudError(error: unknown): CloudError {
  if (error instanceof CloudError) return error;
  if (error instanceof HTTPException) {
    return new CloudError(error.status, 'request_refused', error.message || 'Request refused.');
  }
  if (isDatabaseLockedError(error)) return createDatabaseLockedError();
  if (isDiskFullError(error)) {
    return new CloudError(
      507,
      'disk_full',
      'The disk is full. Free up some space, then try again.',
      true,
    );
  }
  console.error('[cloud] request failed', error);
  return UNEXPECTED;
}

/**
 * Converts an error to a response. The response contains the message twice, because some clients read `detail`, and
 * others `error`.
 */
export function getErrorStatusAndBody(error: unknown) {
  const { status, code, message, retryable } = asCloudError(error);
  const record = { message, code, error_code: code, retryable };
  return { status, body: { detail: record, error: record, error_code: code } };
}

export function createErrorResponse(error: unknown, c: Context): Response {
  const { status, body } = getErrorStatusAndBody(error);
  const { message, code } = body.detail;
  return c.json(
    // Clients of this endpoint expect the error message in `detail` as plain text, unlike those of other endpoints.
    c.req.path === '/auth/refresh' ? { detail: message, error_code: code } : body,
    status as ContentfulStatusCode,
  );
}
