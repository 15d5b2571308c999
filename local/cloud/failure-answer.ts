/*
 * Turns whatever a request handler throws into a JSON response. The error is first mapped to a
 * `CloudError`, whose status, code, message and retry flag then fill the body. An error that
 * matches no known case is logged, and the client gets a fixed message instead of the original
 * one.
 */
import type { Context } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { CloudError } from './area';
import { databaseLocked, isLocked } from './locked-database';

const UNEXPECTED = new CloudError(500, 'internal_error', 'The service could not do this.', true);

/**
 * An error without a code is compared as the text 'undefined', which matches neither code used
 * below. The `?.` is needed because null can be thrown too.
 */
const hasCode = (error: unknown, ...codes: string[]) =>
  codes.includes(String((error as { code?: unknown } | null)?.code));

function asCloudError(error: unknown): CloudError {
  if (error instanceof CloudError) return error;
  if (error instanceof HTTPException) {
    return new CloudError(error.status, 'request_refused', error.message || 'Request refused.');
  }
  if (isLocked(error)) return databaseLocked();
  if (hasCode(error, 'SQLITE_FULL', 'ENOSPC')) {
    return new CloudError(507, 'disk_full', 'The disk is full. Make room, then try again.', true);
  }
  console.error('[cloud] request failed', error);
  return UNEXPECTED;
}

/** Clients look for the reason under `detail` or under `error`; whoever renews a session wants a plain text. */
export function failureAnswer(error: unknown, c: Context): Response {
  const { status, code, message, retryable } = asCloudError(error);
  const record = { message, code, error_code: code, retryable };
  return c.json(
    c.req.path === '/auth/refresh'
      ? { detail: message, error_code: code }
      : { detail: record, error: record, error_code: code },
    status as ContentfulStatusCode,
  );
}
