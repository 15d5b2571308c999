import { useMemo, useSyncExternalStore } from 'react';
import { localRuntime } from '../../services/platform/main-process';
import { useAuth } from '../../services/session/auth-provider';
import { createLocalRuntimeConnection } from './local-runtime-connection';
import { deriveLocalRuntimeReadiness, type LocalRuntimeReadiness } from './local-runtime-readiness';

let lastSession: { accountId: string; sessionId: string } | null = null;

/**
 * The session id is gone as soon as the runtime is. Going on with the last one tells a runtime that
 * does not come back from one that has yet to start, and only the former can be tried again.
 */
function lastSessionId(accountId: string | null, sessionId: string | null): string | null {
  if (accountId && sessionId) lastSession = { accountId, sessionId };
  return sessionId ?? (lastSession?.accountId === accountId ? lastSession.sessionId : null);
}

/** Whether the agent runtime of this computer takes prompts; the session id comes from its store. */
export function useLocalRuntimeConnection(presentSessionId: string | null): LocalRuntimeReadiness {
  const sessionId = lastSessionId(useAuth().user?.id ?? null, presentSessionId);
  const connection = useMemo(
    () => createLocalRuntimeConnection(localRuntime(), sessionId),
    [sessionId],
  );
  const view = useSyncExternalStore(connection.subscribe, connection.getSnapshot);
  return useMemo(
    () => deriveLocalRuntimeReadiness({ ...view, sessionId, retry: () => void connection.retry() }),
    [view, sessionId, connection],
  );
}
