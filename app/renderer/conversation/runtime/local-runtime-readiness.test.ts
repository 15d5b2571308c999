/*
 * Checks, in a table of cases, which status, message and retry offer the user gets for a given
 * state of the backend. Each case lists only what differs from a connected backend. readinessOf
 * passes it through the real deriveLocalRuntimeStatus and then through
 * deriveLocalRuntimeReadiness, so the two steps are tested together. Time is a plain number in the
 * facts, so no clock or timer is involved.
 */
import { describe, expect, it } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import type { BackendStatus } from '../../../shared/channels/backend';
import { deriveLocalRuntimeReadiness, type ReadinessFacts } from './local-runtime-readiness';
import { deriveLocalRuntimeStatus } from './local-runtime-status';

/**
 * The texts are repeated here instead of imported, so a change to the wording in the code makes
 * the cases fail.
 */
const GETTING_READY = 'Getting Vostrel ready… You can send your message when it’s connected.';
const INTERRUPTED = 'Connection interrupted. Reconnecting automatically.';
/**
 * Both flags have to be off for a lost runtime. With runtimeConnected on, the status would be
 * "connected" whatever the phase is, and the other flag alone decides whether prompts are accepted
 * while the runtime isn't connected.
 */
const LOST: Partial<BackendStatus> = {
  runtimeConnected: false,
  runtimePromptSubmissionAvailable: false,
};

interface Case {
  backend?: Partial<BackendStatus>;
  /**
   * Turns a status that would be "starting" into "reconnecting". It has no effect while the
   * backend is connected or the user has to act.
   */
  wasReady?: boolean;
  facts?: Partial<ReadinessFacts>;
  says: string | null;
  status: string;
  /**
   * If this is left out, the case expects that prompts are not accepted.
   */
  isAvailable?: boolean;
  /**
   * The expected label of the retry button. If it is left out, the case expects that no retry is
   * offered.
   */
  retry?: string | null;
}

/**
 * The session ID is taken from the facts because both steps need the same one. The default "s"
 * replaces only a missing ID, so a case can pass null to test a window without a session. The
 * facts are spread last so that they override the defaults.
 */
function readinessOf({ backend = {}, wasReady = false, facts = {} }: Case) {
  const { sessionId = 's' } = facts;
  return deriveLocalRuntimeReadiness({
    sessionId,
    status: deriveLocalRuntimeStatus(sessionId, { ...READY_BACKEND, ...backend }, wasReady),
    isOnline: true,
    isRetrying: false,
    waitedMs: 0,
    retry() {},
    ...facts,
  });
}

describe('the readiness of an agent runtime', () => {
  const starting: Partial<BackendStatus> = { ...LOST, runtimePhase: 'starting', runtimeAttempt: 1 };
  const unavailable: Partial<BackendStatus> = {
    ...LOST,
    runtimePhase: 'unavailable',
    runtimeRetryable: true,
  };
  // Nothing has failed here, so the longer delay applies: after 3000 ms the neutral message is
  // still shown, and after 20,000 ms the late one.
  const slow = { name: 'runtime', hasFailed: false, reason: null } as const;
  // This reason has no full stop at the end, but the expected messages have one, which shows that
  // it is added.
  const refused = { ...slow, hasFailed: true, reason: 'The system reports the error ELOOP' };
  // This reason already ends with a full stop, which must not be doubled. Its case keeps the
  // runtime connected, so the warning appears although prompts are accepted.
  const readOnly = { ...refused, name: 'host-operations', reason: 'Not now.' } as const;
  const signedOut: Partial<BackendStatus> = { ...LOST, runtimePhase: 'auth_required' };

  // The waiting times sit exactly on the limits of 500, 3000 and 20,000 ms, which shows that a
  // limit counts as reached at its own value. Cases without a time use 0, which is why the runtime
  // that is unavailable for a moment has no message yet.
  it.each<[string, Case]>([
    ['is connected', { says: null, status: 'connected', isAvailable: true }],
    ['has no session', { facts: { sessionId: null }, says: GETTING_READY, status: 'starting' }],
    ['is starting', { backend: starting, says: GETTING_READY, status: 'starting' }],
    [
      'is starting for the second time',
      { backend: { ...starting, runtimeAttempt: 2 }, says: GETTING_READY, status: 'starting' },
    ],
    [
      'takes some time to start',
      {
        backend: { ...starting, missingLink: slow },
        facts: { waitedMs: 3000 },
        says: GETTING_READY,
        status: 'starting',
      },
    ],
    [
      'takes too long to start',
      {
        backend: { ...starting, missingLink: slow },
        facts: { waitedMs: 20_000 },
        says: 'The program that runs your agents is taking longer than usual to start. Vostrel will keep trying.',
        status: 'starting',
        retry: 'Try again',
      },
    ],
    [
      'has failed to start before there was a session',
      {
        backend: { ...unavailable, sessionActive: false, missingLink: refused },
        facts: { waitedMs: 3000, sessionId: null },
        says: 'The program that runs your agents didn’t start. The system reports the error ELOOP. Vostrel will keep trying.',
        status: 'starting',
        retry: 'Try again',
      },
    ],
    [
      'cannot reach the cloud service for a known reason',
      {
        backend: { ...starting, missingLink: { ...refused, name: 'cloud-service' } },
        facts: { waitedMs: 3000 },
        says: 'The cloud service cannot be reached. The system reports the error ELOOP. Vostrel will keep trying.',
        status: 'starting',
        retry: 'Try again',
      },
    ],
    [
      'accepts prompts, but cannot change files',
      {
        backend: { missingLink: readOnly },
        facts: { waitedMs: 3000 },
        says: 'Vostrel can’t give agents access to files on this computer. Not now. Vostrel will keep trying.',
        status: 'connected',
        isAvailable: true,
        retry: 'Try again',
      },
    ],
    [
      'is starting again after it was ready',
      {
        backend: starting,
        wasReady: true,
        facts: { waitedMs: 500 },
        says: INTERRUPTED,
        status: 'reconnecting',
      },
    ],
    [
      'accepts prompts while it is reconnecting',
      {
        backend: {
          ...LOST,
          runtimePhase: 'reconnecting',
          runtimePromptSubmissionAvailable: true,
        },
        says: null,
        status: 'reconnecting',
        isAvailable: true,
      },
    ],
    [
      'is signed out',
      {
        backend: signedOut,
        says: 'Your Vostrel sign-in needs to be renewed. Sign in again to continue. Your message is saved.',
        status: 'disconnected',
        retry: 'Sign in again',
      },
    ],
    [
      'is being signed in',
      {
        backend: signedOut,
        facts: { isRetrying: true },
        says: 'Opening sign-in…',
        status: 'disconnected',
      },
    ],
    [
      'is unavailable for a moment',
      { backend: unavailable, wasReady: true, says: null, status: 'reconnecting' },
    ],
    [
      'is permanently unavailable',
      {
        backend: { ...unavailable, runtimeRetryable: false },
        says: 'Vostrel can’t reconnect automatically. Your message is saved. Restart the app, then try again.',
        status: 'disconnected',
      },
    ],
    [
      'belongs to a disabled account',
      {
        backend: { ...unavailable, runtimeReasonCode: 'account_disabled' },
        says: 'This account no longer has access to Vostrel. Sign in with another account or contact your admin. Your message is saved.',
        status: 'disconnected',
        retry: 'Try again',
      },
    ],
    [
      'runs while the window is offline',
      { facts: { isOnline: false }, says: INTERRUPTED, status: 'offline' },
    ],
  ])('is correct if it %s', (_, given) => {
    // The label is taken out because it can be present without a retry being offered: during a
    // sign-in it is still "Sign in again" while canRetry is false. The tone is not compared.
    const { retryLabel, ...readiness } = readinessOf(given);
    expect(readiness).toMatchObject({
      status: given.status,
      isAvailable: given.isAvailable ?? false,
      composerMessage: given.says,
      canRetry: Boolean(given.retry),
    });
    // Without an expected retry, the label has no meaning and is ignored.
    if (given.retry) expect(retryLabel).toBe(given.retry);
  });
});
