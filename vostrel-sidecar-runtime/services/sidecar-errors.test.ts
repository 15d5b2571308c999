import { Metadata, status } from '@grpc/grpc-js';
import { expect, it } from 'vitest';
import { RestartBackoff } from './restart-backoff';
import { toSidecarError } from './sidecar-errors';

const UNKNOWN = 'The prompt submission outcome is not yet known.';

it.each<[string, keyof typeof status, Record<string, string>, object, object]>([
  [
    'a late answer',
    'DEADLINE_EXCEEDED',
    {},
    { timeoutMessage: 'Too late.' },
    {
      code: 'sidecar_command_timeout',
      classification: 'transient_retryable',
      message: 'The local runtime did not respond in time. Retry the operation.',
    },
  ],
  [
    'a prompt that may have arrived',
    'INTERNAL',
    {},
    { submission: true },
    {
      code: 'prompt_submission_ambiguous',
      classification: 'submission_ambiguous',
      message: UNKNOWN,
    },
  ],
  [
    'a defect',
    'INTERNAL',
    {},
    {},
    { code: 'sidecar_internal_error', classification: 'terminal_actionable', retryable: false },
  ],
  [
    "the runtime's refusal of a prompt, which is no open question",
    'UNAVAILABLE',
    { code: 'runtime_session_changed' },
    { submission: true },
    { code: 'runtime_session_changed', classification: 'transient_retryable' },
  ],
  [
    'a code without a sentence',
    'FAILED_PRECONDITION',
    { code: 'runtime_unavailable', retryable: 'true' },
    {},
    { message: 'The service is temporarily unavailable.', retryable: true },
  ],
  [
    'a code that nobody trusts, and its class',
    'UNKNOWN',
    { code: 'rm -rf', class: 'submission_ambiguous' },
    {},
    { code: 'sidecar_internal_error', classification: 'terminal_actionable' },
  ],
  [
    "the runtime's own class",
    'UNKNOWN',
    { code: 'runtime_unknown', class: 'terminal_actionable' },
    {},
    { classification: 'terminal_actionable', retryable: false },
  ],
])(
  'toSidecarError returns a safe message, code and classification for %s',
  (_name, code, stated, facts, expected) => {
    const metadata = new Metadata();
    for (const [name, value] of Object.entries(stated)) {
      metadata.set(`vostrel-${name === 'retryable' ? name : `error-${name}`}`, value);
    }
    const error = toSidecarError({ code: status[code], metadata, details: 'secret' }, facts);
    expect(error).toMatchObject(expected);
    expect(error.message).not.toContain('secret');
  },
);

it('the delay before restarting the runtime increases with each failure, until the runtime has run for 30 seconds', () => {
  let now = 1000;
  const pace = new RestartBackoff(() => now);
  const next = () => {
    now += 100;
    return pace.next().delayMs;
  };
  pace.noteReady();
  now += 40_000;
  expect([1, 2, 3, 4, 5, 6].map(next)).toEqual([0, 1000, 2000, 4000, 5000, 5000]);
  pace.noteReady();
  expect(next()).toBe(5000);
  pace.noteReady();
  now += 30_000;
  expect(next()).toBe(0);
});
