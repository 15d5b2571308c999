/*
 * Checks the path from a raw provider error to the error that the user sees. Most cases build an
 * HTTP refusal, let `toProviderFailure` classify it and pass the result to `createTurnError`.
 * Others start with a ready-made `ProviderFailure` or check only the classification.
 */
import { APICallError, TypeValidationError } from 'ai';
import { expect, it } from 'vitest';
import { createTurnError } from './provider-errors';
import { ProviderFailure, toProviderFailure } from './provider-failure';

/**
 * Every refusal carries a fake key in the library's own message, so the table test can prove that
 * this message never reaches the user. Without a status code, the error stands for a request that
 * got no answer.
 */
function refusal(statusCode: number | undefined, error?: unknown) {
  return new APICallError({
    message: 'Bad key sk-secret',
    url: 'http://localhost',
    requestBodyValues: {},
    statusCode,
    responseBody: JSON.stringify({ error }),
  });
}

/**
 * Contains two numbers, of which only the limit, 30000, may be read as the maximum. It is used
 * with the statuses 429 and 400, and both must count as a context that is too long.
 */
const tooLarge = 'Request too large for some-model: Limit 30000, Requested 45000.';

// The status alone doesn't decide the code: 429 leads to a rate limit, a spending limit or a
// context limit, depending on the body. The last two rows are plain objects instead of `Error`
// instances.
it.each([
  [refusal(undefined), 'provider_unreachable', true, 'No network connection to OpenAI.'],
  [refusal(401), 'provider_credentials_invalid', true, 'Invalid API key for OpenAI.'],
  [refusal(402), 'provider_credit_limit', false, 'spending limit'],
  [refusal(429), 'provider_rate_limited', true, 'limiting requests'],
  [refusal(429, { code: 'insufficient_quota' }), 'provider_credit_limit', false, ''],
  [refusal(429, { message: tooLarge }), 'provider_context_limit', false, 'context window'],
  [
    refusal(400, { message: 'prompt is too long: 9 tokens > 8 maximum' }),
    'provider_context_limit',
    false,
    '',
  ],
  [refusal(404), 'provider_model_unavailable', false, 'does not offer the model “a-model”'],
  [refusal(529), 'provider_overloaded', true, ''],
  [
    refusal(418, { message: 'I am a\n teapot.' }),
    'provider_refused',
    false,
    'says: “I am a teapot.”',
  ],
  [
    refusal(400, {
      message: 'Provider error',
      metadata: { raw: '{"error":{"message":"No images."}}' },
    }),
    'provider_refused',
    false,
    '“No images.”',
  ],
  [new TypeError('terminated'), 'provider_stream_failed', true, 'was interrupted'],
  [
    new TypeValidationError({ value: { type: 'message_delta' }, cause: new Error('No usage') }),
    'provider_stream_failed',
    true,
    'could not be read',
  ],
  [{ type: 'overloaded_error', message: 'Overloaded' }, 'provider_overloaded', true, 'overloaded'],
  [{ code: 502, message: 'Upstream is gone' }, 'provider_overloaded', true, 'Upstream is gone'],
])("converts the provider's error “%s” to the code %s", (failure, code, retryable, words) => {
  const error = createTurnError(toProviderFailure(failure), 'OpenAI', 'a-model');
  expect(error).toMatchObject({ code, retryable, message: expect.stringContaining(words) });
  expect(error.message).not.toContain('sk-secret');
});

// The reset time is in seconds and must arrive unchanged.
it('if a ChatGPT plan has reached its limit, the error says when it can be used again', () => {
  const limit = { type: 'usage_limit_reached', resets_at: 1_800_000_000 };
  expect(
    createTurnError(toProviderFailure(refusal(429, limit)), 'ChatGPT', 'a-model'),
  ).toMatchObject({
    code: 'chatgpt_usage_limit_reached',
    reset_at: 1_800_000_000,
    suggested_action: 'retry',
  });
});

it('if a ChatGPT account is disconnected, the user can connect it and then try again', () => {
  expect(createTurnError(new ProviderFailure('signed-out'), 'ChatGPT', 'a-model')).toMatchObject({
    code: 'codex_oauth_reconnect_required',
    retryable: true,
  });
});

it('if the provider asks for a long pause, the error says when to try again', () => {
  // 20 minutes are 1,200,000 ms. Added to the fixed current time and divided by 1,000, this gives
  // the expected reset time of 1,800,001,200 seconds.
  const failure = new ProviderFailure('rate-limited', { retryAfterMs: 20 * 60_000 });
  expect(createTurnError(failure, 'Anthropic', 'a-model', 1_800_000_000_000)).toMatchObject({
    message: expect.stringContaining('Try again in 20 minutes.'),
    reset_at: 1_800_001_200,
  });
});

// Each message words the limit differently, and some also contain the requested size. In the
// third, 188240 + 21333 is the request and 200000 the limit.
it.each([
  ['prompt is too long: 210000 tokens > 200000 maximum', 200_000],
  ["This endpoint's maximum context length is 8192 tokens.", 8_192],
  [
    'input length and `max_tokens` exceed context limit: 188240 + 21333 > 200000, decrease',
    200_000,
  ],
  [tooLarge, 30_000],
])('reads the maximum number of tokens from the error message “%s”', (message, mostTokens) => {
  expect(toProviderFailure(refusal(400, { message }))).toMatchObject({
    kind: 'too-long',
    details: { mostTokens },
  });
});
