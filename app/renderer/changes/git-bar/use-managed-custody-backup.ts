import { useCallback, useEffect, useRef, useState } from 'react';
import type {
  BackupRequest,
  ManagedCustodyState,
} from '../../../features/project-source/contract/custody';
import { useLatest } from '../../kit/use-latest';
import { getCodeBackupsApi } from '../../services/platform/main-process';
import { type BackedUpProject, useCustodyRoute } from './use-custody-route';

const FIRST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 5 * 60_000;
const DOUBLINGS = 5;

const IDLE: ManagedCustodyState = { kind: 'idle' };

const retryDelay = (attempts: number) =>
  Math.min(FIRST_RETRY_MS * 2 ** Math.min(attempts, DOUBLINGS), LONGEST_RETRY_MS);

/** Requests a backup. Only logs errors, because the backup's state reports them too. */
export async function requestBackup(
  request: BackupRequest,
  occasion = 'requestBackup',
): Promise<void> {
  try {
    await getCodeBackupsApi()?.custodyRequestBackup?.(request);
  } catch (error) {
    console.error(`[managed-custody] ${occasion} threw; ignoring:`, error);
  }
}

/**
 * The last known backup state of each project folder. The next chat in the folder shows it until a newer one arrives.
 */
const lastStates = new Map<string, ManagedCustodyState>();

function useCustodyState(place: string | null): ManagedCustodyState {
  const [latest, setLatest] = useState<{ place: string; state: ManagedCustodyState } | null>(null);
  useEffect(() => {
    if (!place) return;
    const [projectId] = JSON.parse(place) as [string];
    let isCurrent = true;
    let hasChanged = false;
    const update = (state: ManagedCustodyState) => {
      lastStates.set(place, state);
      setLatest({ place, state });
    };
    const unsubscribe = getCodeBackupsApi()?.onCustodyStateChanged?.((change) => {
      if (change.projectId !== projectId) return;
      hasChanged = true;
      update(change.state);
    });
    Promise.resolve(getCodeBackupsApi()?.custodyGetState?.(projectId))
      .then((state) => {
        // Ignores the response if a newer state has arrived in the meantime.
        if (isCurrent && !hasChanged && state) update(state);
      })
      .catch((error) => {
        console.error('[managed-custody] custodyGetState threw; ignoring:', error);
      });
    return () => {
      isCurrent = false;
      unsubscribe?.();
    };
  }, [place]);
  if (latest && latest.place === place) return latest.state;
  return (place && lastStates.get(place)) || IDLE;
}

/**
 * Returns the state of a project's backup. Requests a backup when a chat is opened, and again after a failure. The
 * main process also starts a backup after each turn of an agent.
 */
export function useManagedCustodyBackup(
  project: BackedUpProject & { conversationId: string | null },
) {
  const { projectId, projectPath, conversationId } = project;
  const { providerChanges, isTold, ...found } = useCustodyRoute(project);
  const { route } = found;
  const isThere = project.runsOnThisDevice && projectId && projectPath;
  const place = isThere ? JSON.stringify([projectId, projectPath]) : null;
  const state = useCustodyState(place);
  const isBackedUp = place !== null && isTold && route === 'forge';

  const chat = useLatest(conversationId);
  const request = useCallback(
    (occasion?: string) => {
      if (!projectId || !projectPath) return;
      void requestBackup({ projectId, projectPath, conversationId: chat() }, occasion);
    },
    [projectId, projectPath, chat],
  );

  const opened = useRef(new Set<string>());
  useEffect(() => {
    const occasion = `${place} ${providerChanges}`;
    if (!isBackedUp || opened.current.has(occasion)) return;
    opened.current.add(occasion);
    request('initial requestBackup');
  }, [isBackedUp, place, providerChanges, request]);

  const attempts = useRef(0);
  const [nextRetryAt, setNextRetryAt] = useState<number | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever another project is opened
  useEffect(() => {
    attempts.current = 0;
  }, [place]);
  useEffect(() => {
    const isFailed = state.kind === 'failed';
    if (state.kind === 'backed-up' || (isFailed && !state.willRetry)) attempts.current = 0;
    if (!isBackedUp || !isFailed || !state.willRetry) return;
    const delay = retryDelay(attempts.current);
    setNextRetryAt(Date.now() + delay);
    const timer = setTimeout(() => {
      attempts.current += 1;
      setNextRetryAt(null);
      request('scheduled requestBackup');
    }, delay);
    return () => {
      clearTimeout(timer);
      setNextRetryAt(null);
    };
  }, [state, isBackedUp, request]);

  return { ...found, state, nextRetryAt };
}
