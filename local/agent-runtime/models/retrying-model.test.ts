/*
 * Checks the retry rules at two levels. The table calls the delay calculation directly with a
 * failure, a number of retries and the time already spent waiting. The second test sends a
 * provider error through the wrapped model and observes the pause, the new attempt and the output.
 * Its wait function only records the duration, so no time passes.
 */
import { APICallError } from 'ai';
import { expect, it } from 'vitest';
import type { AgentModel, ModelOutput } from './model';
import { type FailureKind, ProviderFailure } from './provider-failure';
import { createRetryingModel, getRetryDelay } from './retrying-model';

const MINUTE = 60_000;

// After 3 retries the pause is 1,000 × 2³ = 8,000 ms, and after 12 it is capped at a minute. With
// 14.5 minutes already waited, another minute would exceed the limit of 15, so the result is null.
it.each<[FailureKind, number | undefined, number, number, number | null]>([
  ['overloaded', undefined, 0, 0, 1_000],
  ['overloaded', undefined, 3, 7_000, 8_000],
  ['overloaded', undefined, 12, 5 * MINUTE, MINUTE],
  ['rate-limited', 65_000, 0, 0, 65_000],
  ['rate-limited', 20 * MINUTE, 0, 0, null],
  ['unreachable', undefined, 20, 14.5 * MINUTE, null],
  ['empty', undefined, 1, 1_000, null],
  ['unreadable', undefined, 1, 1_000, null],
  ['invalid-key', undefined, 0, 0, null],
  ['refused', 1_000, 0, 0, null],
])(
  'after the failure “%s” with “retry-after” %s, %s retries and %s ms of waiting, the next pause is %s',
  (kind, retryAfterMs, tries, waited, pause) => {
    const failure = new ProviderFailure(kind, { ...(retryAfterMs ? { retryAfterMs } : {}) });
    expect(getRetryDelay(failure, tries, waited)).toBe(pause);
  },
);

it('a failed request to the model is repeated after the pause that the provider asks for', async () => {
  const limit = new APICallError({
    message: 'Too many requests',
    url: 'http://localhost',
    requestBodyValues: {},
    statusCode: 429,
    responseHeaders: { 'retry-after': '65' },
  });
  let tries = 0;
  const model: AgentModel = {
    window: 1_000,
    seesFiles: false,
    async *step() {
      yield { type: 'text', text: `Try ${++tries}` };
      // Fails after some text has been streamed, so the test also shows that this text stays in
      // the output, before `again`.
      if (tries === 1) throw limit;
    },
  };
  const waited: number[] = [];
  const patient = createRetryingModel(model, async (milliseconds) => waited.push(milliseconds));
  const outputs: ModelOutput[] = [];
  const { signal } = new AbortController();
  const request = { instructions: '', messages: [], tools: [], signal };
  for await (const output of patient.step(request)) outputs.push(output);
  // The header's 65 seconds win over the first growing pause of 1,000 ms, because the longer of
  // the two counts.
  expect(waited).toEqual([65_000]);
  expect(outputs).toMatchObject([
    { type: 'text', text: 'Try 1' },
    { type: 'pause', milliseconds: 65_000, failure: { kind: 'rate-limited' } },
    { type: 'again' },
    { type: 'text', text: 'Try 2' },
  ]);
});
