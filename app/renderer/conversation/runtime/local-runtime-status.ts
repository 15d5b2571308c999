import type { BackendStatus, MissingLink, RuntimePhase } from '../../../shared/channels/backend';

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
  /** Agents may lack something also while prompts are taken. */
  missing: MissingLink | null;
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
  missing: null,
});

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
    missing: backend.missingLink,
  };
  if (!sessionId || !backend.sessionActive) {
    return { ...told, status: 'starting', sessionActive: false, canAttemptSend: false };
  }
  if (backend.runtimeConnected) {
    return {
      ...told,
      status: 'connected',
      error: null,
      reasonCode: null,
      retryable: false,
      sessionActive: true,
      canAttemptSend: true,
    };
  }
  const hasWorked = wasReady || backend.runtimeLastReadyAt || phase === 'reconnecting';
  // All else comes back by itself.
  const needsUser =
    phase === 'auth_required' ||
    (phase === 'unavailable' && (!told.retryable || told.reasonCode === 'account_disabled'));
  return {
    ...told,
    status: (needsUser && 'disconnected') || (hasWorked ? 'reconnecting' : 'starting'),
    sessionActive: true,
    canAttemptSend: backend.runtimePromptSubmissionAvailable,
  };
}

/** News ahead of the next full status. */
export type RuntimeNews = { type: 'lost' | 'status-unknown' | 'no-bridge' };

export function afterRuntimeNews(
  held: LocalRuntimeStatus,
  sessionId: string | null,
  news: RuntimeNews,
): LocalRuntimeStatus {
  const withSession = (status: LocalRuntimeStatus['status']) => (sessionId ? status : 'starting');
  switch (news.type) {
    case 'lost':
      return {
        ...held,
        // One that has never worked is still on its way.
        status: held.status === 'starting' ? 'starting' : withSession('reconnecting'),
        phase: 'reconnecting',
        canAttemptSend: false,
        error: null,
        retryable: true,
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
