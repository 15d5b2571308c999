import { useCallback, useEffect, useRef, useState } from 'react';
import type {
  BackupRequest,
  ManagedCustodyState,
} from '../../../features/project-source/contract/custody';
import { useLatest } from '../../kit/use-latest';
import { getCodeBackupsApi } from '../../services/platform/main-process';
import { type BackedUpProject, useCodeStorageLocation } from './use-custody-route';

const FIRST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 5 * 60_000;
const DOUBLINGS = 5;

const IDLE: ManagedCustodyState = { kind: 'idle' };

const retryDelay = (attempts: number) =>
  Math.min(FIRST_RETRY_MS * 2 ** Math.min(attempts, DOUBLINGS), LONGEST_RETRY_MS);

/** Requests a backup. Logs errors instead of throwing them, because the backup's state reports them too. */
export async function requestBackup(
  request: BackupRequest,
  nameInLog = 'requestBackup',
): Promise<void> {
  try {
    await getCodeBackupsApi()?.custodyRequestBackup?.(request);
  } catch (error) {
    console.error(`[managed-custody] ${nameInLog} threw; ignoring:`, error);
  }
}

/**
 * The last known backup state of each project folder, by `folderKey`. A new chat in the folder shows it until the
 * current state has loaded.
 */
const lastStates = new Map<string, ManagedCustodyState>();

/** Returns the backup state of a project. `folderKey` identifies the project and its folder. */
function useCustodyState(projectId: string | null, folderKey: string | null): ManagedCustodyState {
  const [latest, setLatest] = useState<{ folderKey: string; state: ManagedCustodyState } | null>(
    null,
  );
  useEffect(() => {
    if (!projectId || !folderKey) return;
    let isCurrent = true;
    let hasChanged = false;
    const update = (state: ManagedCustodyState) => {
      lastStates.set(folderKey, state);
      setLatest({ folderKey, state });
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
  }, [projectId, folderKey]);
  if (latest && latest.folderKey === folderKey) return latest.state;
  return (folderKey && lastStates.get(folderKey)) || IDLE;
}

/**
 * Repeats a failed backup, with a longer delay after each attempt. Returns the time of the next attempt, or null if
 * none is planned.
 */
function useBackupRetries(
  state: ManagedCustodyState,
  usesVostrelBackups: boolean,
  folderKey: string | null,
  request: (nameInLog: string) => void,
): number | null {
  const attempts = useRef(0);
  const [nextRetryAt, setNextRetryAt] = useState<number | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever another project is opened
  useEffect(() => {
    attempts.current = 0;
  }, [folderKey]);
  useEffect(() => {
    const willRetry = state.kind === 'failed' && state.willRetry;
    const hasGivenUp = state.kind === 'failed' && !state.willRetry;
    if (state.kind === 'backed-up' || hasGivenUp) attempts.current = 0;
    if (!usesVostrelBackups || !willRetry) return;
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
  }, [state, usesVostrelBackups, request]);
  return nextRetryAt;
}

/**
 * Returns the state of a project's backup. Requests a backup when a chat is opened, and again after a failure. The
 * main process also starts a backup after each turn of an agent.
 */
export function useManagedCustodyBackup(
  project: BackedUpProject & { conversationId: string | null },
) {
  const { projectId, projectPath, conversationId } = project;
  const {
    providerChanges,
    isKnown: isRouteKnown,
    ...routeResult
  } = useCodeStorageLocation(project);
  const hasFolderHere = project.runsOnThisDevice && projectId && projectPath;
  // Identifies the project's folder on this computer. Null if there is none.
  const folderKey = hasFolderHere ? JSON.stringify([projectId, projectPath]) : null;
  const state = useCustodyState(projectId, folderKey);
  // Whether backups to Vostrel Git are set up for the project. The first one may not have succeeded yet.
  const usesVostrelBackups = folderKey !== null && isRouteKnown && routeResult.route === 'forge';

  const getConversationId = useLatest(conversationId);
  const request = useCallback(
    (nameInLog?: string) => {
      if (!projectId || !projectPath) return;
      const backupRequest = { projectId, projectPath, conversationId: getConversationId() };
      void requestBackup(backupRequest, nameInLog);
    },
    [projectId, projectPath, getConversationId],
  );

  /**
   * Prevents repeated backups of the same folder. The keys contain `providerChanges`, so that another backup is
   * requested after the user has chosen another git host.
   */
  const requestedBackups = useRef(new Set<string>());
  useEffect(() => {
    const backupKey = `${folderKey} ${providerChanges}`;
    if (!usesVostrelBackups || requestedBackups.current.has(backupKey)) return;
    requestedBackups.current.add(backupKey);
    request('initial requestBackup');
  }, [usesVostrelBackups, folderKey, providerChanges, request]);

  const nextRetryAt = useBackupRetries(state, usesVostrelBackups, folderKey, request);
  return { ...routeResult, state, nextRetryAt };
}
