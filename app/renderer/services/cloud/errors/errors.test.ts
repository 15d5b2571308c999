/*
 * Covers the path from a refused response to what the user reads: parsing the body into an error,
 * choosing the message to show, and classifying a failed submission. The classification cases
 * depend on whether the request had already been dispatched, because the same status can then mean
 * something different.
 */
import { describe, expect, it } from 'vitest';
import { SERVICE_UNREACHABLE } from '../../../../shared/user-messages';
import { readChatApiError, throwBackendError } from './chat-api-error';
import { getFailureMessage } from './failure-text';
import { classifySubmissionError } from './submission-failure';

/**
 * A string is sent as it is, so that a test can supply a body that isn't JSON. Anything else is
 * serialized.
 */
const refusal = (body: unknown, statusText = '') =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status: 409, statusText });

describe('readChatApiError', () => {
  // The cases show the precedence: `error_code` wins over `code`, and a blank message or an
  // unreadable body falls back to the status text.
  it.each([
    [{ detail: 'In words' }, 'In words', null],
    [{ detail: { message: 'As a record', code: 'taken' } }, 'As a record', 'taken'],
    [
      { error: { message: 'As an error', error_code: 'gone', code: 'other' } },
      'As an error',
      'gone',
    ],
    [{ error: { message: ' ' } }, 'Conflict', null],
    ['no JSON', 'Conflict', null],
  ])('reads message and code from the response %j', async (body, message, errorCode) => {
    const error = await readChatApiError(refusal(body, 'Conflict'), 'Fallback');
    expect(error).toMatchObject({ name: 'ChatApiError', status: 409, message, errorCode });
  });

  it('uses the fallback text if the response contains no message', async () => {
    // The status text is empty here, so the search for a message goes on to the fallback.
    expect((await readChatApiError(refusal({}), 'Fallback')).message).toBe('Fallback');
    await expect(
      throwBackendError(refusal({ detail: { retryable: true } }), 'Fallback'),
    ).rejects.toMatchObject({ message: 'Fallback', retryable: true });
  });
});

it('after a timeout, the user reads that the service is unreachable', () => {
  // The error is recognized by its name, as its message matches none of the known network
  // messages.
  const error = new DOMException('signal timed out', 'TimeoutError');
  expect(getFailureMessage(error, 'Fallback')).toBe(SERVICE_UNREACHABLE);
});

describe('classifySubmissionError', () => {
  // The classification and code expected when a submission fails after dispatch without a more
  // specific code.
  const AMBIGUOUS = ['submission_ambiguous', 'prompt_submission_ambiguous'] as const;
  // A 503 can simply be retried before dispatch, but is ambiguous afterwards. A known code such as
  // `runtime_unavailable` outweighs the status, an unknown one is kept as the code, and a
  // classification on the error itself takes precedence over the one its code would give.
  it.each<[error: unknown, afterDispatch: boolean, classification: string, code: string]>([
    [{ status: 503 }, true, ...AMBIGUOUS],
    [{ status: 503 }, false, 'transient_retryable', 'sidecar_backend_unavailable'],
    [{ status: 507, code: 'disk_full' }, true, 'transient_retryable', 'disk_full'],
    [{ status: 429 }, true, 'transient_retryable', 'sidecar_backend_rate_limited'],
    [{ status: 408 }, false, 'transient_retryable', 'sidecar_backend_unavailable'],
    [{ status: 401 }, true, 'terminal_actionable', 'auth_required'],
    [{ status: 409 }, true, 'terminal_actionable', 'prompt_submission_failed'],
    [{ retryable: true }, false, 'transient_retryable', 'sidecar_backend_unavailable'],
    [{ retryable: true }, true, ...AMBIGUOUS],
    [new TypeError('Failed to fetch'), false, 'terminal_actionable', 'prompt_submission_failed'],
    [
      { code: 'runtime_unavailable', status: 400 },
      true,
      'transient_retryable',
      'runtime_unavailable',
    ],
    [{ errorCode: 'unsupported_model' }, true, 'terminal_actionable', 'unsupported_model'],
    [{ code: 'new_code', status: 500 }, true, 'submission_ambiguous', 'new_code'],
    [
      { code: 'auth_required', classification: 'submission_ambiguous' },
      false,
      'submission_ambiguous',
      'auth_required',
    ],
  ])(
    'classifies %j correctly, with afterDispatch = %s',
    (error, afterDispatch, classification, code) => {
      // An ambiguous failure counts as retryable too; only `terminal_actionable` doesn't.
      expect(classifySubmissionError(error, afterDispatch)).toMatchObject({
        classification,
        code,
        retryable: classification !== 'terminal_actionable',
      });
    },
  );

  it('removes passwords and keys from the service’s error message', () => {
    // The key is embedded in a sentence, to check that the words around it are kept.
    const message = `Refused for key sk-${'a'.repeat(24)}`;
    const failure = classifySubmissionError({ status: 400, message });
    expect(failure.message).toBe('Refused for key [redacted]');
  });
});
