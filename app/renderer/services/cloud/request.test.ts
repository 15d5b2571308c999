/*
 * Checks that every kind of error keeps the HTTP status, whichever way it builds its message.
 */
import { expect, it } from 'vitest';
import { ApiResponseError } from '../session/api-error';
import {
  errorWithCode,
  errorWithDetails,
  errorWithFixedMessage,
  errorWithMessage,
  errorWithStatus,
} from './request';

it.each([
  errorWithDetails,
  errorWithMessage,
  errorWithCode,
  errorWithStatus,
  errorWithFixedMessage,
])('when the service refuses a request, the error from %o contains the status', async (form) => {
  // Both checks share one promise, because a response's body can be read only once.
  const refusal = form('Failed')(Response.json({ detail: 'Gone' }, { status: 410 }));
  await expect(refusal).rejects.toBeInstanceOf(ApiResponseError);
  await expect(refusal).rejects.toMatchObject({ status: 410 });
});
