import type { Context } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { CloudError } from './area';

const UNEXPECTED = new CloudError(500, 'internal_error', 'The service could not do this.', true);

function asCloudError(error: unknown): CloudError {
  if (error instanceof CloudError) return error;
  if (error instanceof HTTPException) {
    return new CloudError(error.status, 'request_refused', error.message || 'Request refused.');
  }
  console.error('[cloud] request failed', error);
  return UNEXPECTED;
}

export function failureAnswer(error: unknown, c: Context): Response {
  const { status, code, message, retryable } = asCloudError(error);
  // Whoever renews a session reads a plain text; all others read the record.
  const detail =
    c.req.path === '/auth/refresh' ? message : { message, code, error_code: code, retryable };
  return c.json({ detail, error_code: code }, status as ContentfulStatusCode);
}
