import { APICallError } from 'ai';
import { expect, it } from 'vitest';
import { turnErrorOf } from './provider-errors';
import { readFailure } from './provider-failure';

function refusal(statusCode: number | undefined, responseBody = '') {
  return new APICallError({
    message: 'Bad key sk-secret',
    url: 'http://localhost',
    requestBodyValues: {},
    statusCode,
    responseBody,
  });
}

it.each([
  [refusal(undefined), 'provider_unreachable', true],
  [refusal(401), 'provider_credentials_invalid', false],
  [refusal(402), 'provider_credit_limit', false],
  [refusal(429), 'provider_rate_limited', true],
  [refusal(429, '{"error":{"code":"insufficient_quota"}}'), 'provider_credit_limit', false],
  [refusal(400, 'maximum context length is 8192 tokens'), 'provider_context_limit', false],
  [refusal(404), 'provider_model_unavailable', false],
  [refusal(529), 'provider_overloaded', true],
  [refusal(418), 'provider_refused', false],
  [new Error('socket hang up'), 'provider_stream_failed', true],
])('%s: %s', (failure, code, retryable) => {
  const error = turnErrorOf(readFailure(failure), 'OpenAI', 'a-model');
  expect(error).toMatchObject({ code, retryable });
  expect(error.message).not.toContain('sk-secret');
});
