import { useMemo, useSyncExternalStore } from 'react';
import { getAgentRuntimeApi } from '../../services/platform/main-process';
import { useAuth } from '../../services/session/auth-provider';
import { createLocalRuntimeConnection } from './local-runtime-connection';
import { deriveLocalRuntimeReadiness, type LocalRuntimeReadiness } from './local-runtime-readiness';

let lastSession: { accountId: string; sessionId: string } | null = null;

/**
 * While the runtime is stopped, keeps returning its last session ID. A missing ID would mean that it is still starting.
 */
function lastSessionId(accountId: string | null, sessionId: string | null): string | null {
  if (accountId && sessionId) lastSession = { accountId, sessionId };
  return sessionId ?? (lastSession?.accountId === accountId ? lastSession.sessionId : null);
}

/** Returns whether the agent runtime on this computer accepts prompts. */
export function useLocalRuntimeConnection(currentSessionId: string | null): LocalRuntimeReadiness {
  const sessionId = lastSessionId(useAuth().user?.id ?? null, currentSessionId);
  const connection = useMemo(
    () => createLocalRuntimeConnection(getAgentRuntimeApi(), sessionId),
    [sessionId],
  );
  const view = useSyncExternalStore(connection.subscribe, connection.getSnapshot);
  return useMemo(
    () => deriveLocalRuntimeReadiness({ ...view, sessionId, retry: () => void connection.retry() }),
    [view, sessionId, connection],
  );
}
