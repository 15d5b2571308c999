/*
 * Checks how the process status, the last report and the session flag combine into a phase, the
 * three ability flags and the error message. The table covers phases and flags, and the second
 * test covers messages and the defaults sent to the window.
 */
import { expect, it } from 'vitest';
import type { SidecarRuntimeStatus } from 'vostrel-sidecar-runtime/services/sidecar-runtime-status';
import { deriveRuntimeAvailability, mapBackendStatus } from './runtime-availability';

/**
 * Reports are retryable by default, so a row without prompts has another cause, such as the reason
 * code or an inactive session.
 */
const report = (phase: SidecarRuntimeStatus['phase'], reasonCode: string | null = null) =>
  ({ phase, reasonCode, retryable: true, attempt: 2 }) as SidecarRuntimeStatus;

// In the first row the process has failed, so its "ready" report is ignored. A stopped process
// shares the phase "starting" with a starting one, but only the latter counts as reconnecting.
it.each<[Parameters<typeof deriveRuntimeAvailability>, string, string]>([
  [['error', report('ready'), true], 'unavailable', ''],
  [['starting', null, true], 'starting', 'reconnecting'],
  [['stopped', null, true], 'starting', ''],
  [['ready', null, true], 'unconfigured', ''],
  [['ready', report('authenticating'), true], 'authenticating', 'reconnecting'],
  [['ready', report('reconnecting'), true], 'reconnecting', 'prompts reconnecting'],
  [['ready', report('reconnecting'), false], 'reconnecting', ''],
  [['ready', report('unavailable'), true], 'unavailable', 'prompts'],
  [['ready', report('unavailable', 'credential_refresh_pending'), true], 'unavailable', ''],
  [['ready', report('auth_required'), true], 'auth_required', ''],
  [['ready', report('ready'), false], 'ready', 'connected prompts'],
])(
  'a runtime with the state %j is in phase "%s", and its abilities are "%s"',
  (facts, phase, can) => {
    const availability = deriveRuntimeAvailability(...facts);
    const { connected, promptSubmissionAvailable, reconnecting } = availability;
    expect(availability.phase).toBe(phase);
    // Joins the names of the true flags in this fixed order, so the expected strings must follow
    // it.
    const words = [
      connected && 'connected',
      promptSubmissionAvailable && 'prompts',
      reconnecting && 'reconnecting',
    ];
    expect(words.filter(Boolean).join(' ')).toBe(can);
  },
);

it('the error message says whether an unavailable runtime will reconnect by itself', () => {
  const errorOf = (...facts: Parameters<typeof deriveRuntimeAvailability>) =>
    deriveRuntimeAvailability(...facts).lastError;
  expect(errorOf('ready', report('unavailable'), true)).toContain('will keep retrying');
  // The report is retryable here too, but it is dropped because the process itself has failed.
  expect(errorOf('error', report('unavailable'), true)).not.toContain('will keep retrying');
  expect(errorOf('ready', report('ready'), true)).toBeNull();
  expect(mapBackendStatus({})).toMatchObject({
    ready: false,
    mode: 'unknown',
    sidecarStatus: 'error',
    runtimePhase: 'unconfigured',
    runtimeError: null,
  });
});
