import type { BackendStatus, RuntimePhase } from '../../../shared/channels/backend';

/** How the agent runtime of this computer stands, as the window sees it. */
export interface LocalRuntimeStatus {
  status: 'starting' | 'connected' | 'reconnecting' | 'disconnected';
  phase: RuntimePhase;
  attempt: number;
  error: string | null;
  reasonCode: string | null;
  retryable: boolean;
  sessionActive: boolean;
  /** Prompts are taken also while the link to the cloud is being mended. */
  canAttemptSend: boolean;
}

/** Before the main process has said anything. */
export const initialLocalRuntimeStatus = (sessionId: string | null): LocalRuntimeStatus => ({
  status: 'starting',
  phase: sessionId ? 'starting' : 'unconfigured',
  attempt: 0,
  error: null,
  reasonCode: null,
  retryable: true,
  sessionActive: Boolean(sessionId),
  canAttemptSend: false,
});

const STARTING: readonly RuntimePhase[] = ['starting', 'unconfigured', 'authenticating'];
const DISCONNECTED: readonly RuntimePhase[] = ['auth_required', 'unavailable', 'stopping'];

/** A runtime that was ready before does not start: it reconnects. */
export function deriveLocalRuntimeStatus(
  sessionId: string | null,
  backend: BackendStatus,
  wasReady: boolean,
): LocalRuntimeStatus {
  const { runtimePhase: phase, runtimeAttempt: attempt } = backend;
  const told = {
    phase,
    attempt,
    error: backend.runtimeError,
    reasonCode: backend.runtimeReasonCode,
    retryable: backend.runtimeRetryable,
  };
  if (!sessionId || !backend.sessionActive) {
    return { ...told, status: 'starting', sessionActive: false, canAttemptSend: false };
  }
  if (backend.runtimeConnected) {
    return {
      status: 'connected',
      phase,
      attempt,
      error: null,
      reasonCode: null,
      retryable: false,
      sessionActive: true,
      canAttemptSend: true,
    };
  }
  const isFirstStart =
    STARTING.includes(phase) && attempt <= 1 && !wasReady && !backend.runtimeLastReadyAt;
  const notConnected = isFirstStart ? 'starting' : 'reconnecting';
  return {
    ...told,
    status: DISCONNECTED.includes(phase) ? 'disconnected' : notConnected,
    sessionActive: true,
    canAttemptSend: backend.runtimePromptSubmissionAvailable,
  };
}

/** News that the main process sends ahead of the next full status, and what a retry does. */
export type RuntimeNews =
  | { type: 'disconnected' }
  | { type: 'reconnecting' }
  | { type: 'retrying' }
  | { type: 'retry-failed'; error: string; retryable: boolean }
  | { type: 'status-unknown' }
  | { type: 'no-bridge' };

export function afterRuntimeNews(
  held: LocalRuntimeStatus,
  sessionId: string | null,
  news: RuntimeNews,
): LocalRuntimeStatus {
  const withSession = (status: LocalRuntimeStatus['status']) => (sessionId ? status : 'starting');
  switch (news.type) {
    case 'disconnected':
      return {
        ...held,
        status: withSession('disconnected'),
        phase: 'unavailable',
        canAttemptSend: false,
        error: sessionId && 'The local runtime process stopped unexpectedly.',
        retryable: true,
      };
    case 'reconnecting':
      return {
        ...held,
        status: withSession('reconnecting'),
        phase: 'reconnecting',
        error: null,
        retryable: true,
      };
    case 'retrying': {
      const signsIn = held.phase === 'auth_required';
      return {
        ...held,
        status: signsIn ? 'disconnected' : 'reconnecting',
        phase: signsIn ? 'auth_required' : 'reconnecting',
        error: null,
        retryable: true,
      };
    }
    case 'retry-failed':
      return {
        ...held,
        status: 'disconnected',
        phase: 'unavailable',
        error: news.error,
        retryable: news.retryable,
      };
    case 'status-unknown':
      return { ...initialLocalRuntimeStatus(sessionId), status: withSession('disconnected') };
    case 'no-bridge':
      return {
        ...initialLocalRuntimeStatus(sessionId),
        status: sessionId ? 'connected' : 'disconnected',
      };
  }
}
