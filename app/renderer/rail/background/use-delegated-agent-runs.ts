/*
 * Keeps the list of a chat's subagents fresh through one query per parent chat. Three triggers
 * reload it: a timer that runs faster while a run is active, activity events from other chats, and
 * the window becoming visible. `readRuns` makes the request with a time limit of its own, and the
 * hook derives the active count from the result.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { cloudApi } from '../../services/cloud/cloud-api';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { isQueuedOrRunning } from './activity-status';

const MAX_RUNS = 20;
const TIMEOUT_MS = 15_000;
const ACTIVE_INTERVAL_MS = 2_500;
const IDLE_INTERVAL_MS = 30_000;
const RETRY_DELAYS_MS = [5_000, 10_000, 20_000, 30_000];

export interface DelegatedAgentRuns {
  runs: readonly DelegationRun[];
  /** The number of subagents that are queued or running. */
  activeCount: number;
  isLoading: boolean;
}

/**
 * One shared empty array: a new one on each render would defeat the `useMemo` below while there is
 * no data.
 */
const NONE: readonly DelegationRun[] = [];

/**
 * `useStopDelegatedAgent` invalidates the list with this key too, so a change here reaches both
 * places.
 */
export const getDelegationsQueryKey = (parentConversationId: string | null) => [
  'delegations',
  parentConversationId,
];

async function readRuns(parentId: string, signal: AbortSignal): Promise<DelegationRun[]> {
  const until = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
  try {
    const answer = await cloudApi.listDelegations(parentId, { limit: MAX_RUNS }, until);
    return answer.delegations;
  } catch (error) {
    // An abort by the query itself, for example after unmounting, isn't logged. The 15-second
    // timeout leaves `signal` untouched, so it is logged. Either way the error goes on to the
    // query.
    if (!signal.aborted) console.error('Failed to load delegated agents:', error);
    throw error;
  }
}

/** Returns the subagents that a chat's agent has started. They are reloaded regularly while the window is visible. */
export function useDelegatedAgentRuns(parentConversationId: string | null): DelegatedAgentRuns {
  const client = useQueryClient();
  const { data, isPending, failureCount } = useQuery({
    queryKey: getDelegationsQueryKey(parentConversationId),
    queryFn: ({ signal }) => readRuns(parentConversationId ?? '', signal),
    enabled: parentConversationId !== null,
    refetchInterval: ({ state }) =>
      state.data?.some(({ status }) => isQueuedOrRunning(status))
        ? ACTIVE_INTERVAL_MS
        : IDLE_INTERVAL_MS,
    refetchOnWindowFocus: false,
    retry: true,
    // `failures` is 0 after the first failure, so the waits are 5, 10 and 20 seconds, then 30 for
    // each further one.
    retryDelay: (failures) => RETRY_DELAYS_MS[Math.min(failures, RETRY_DELAYS_MS.length - 1)] ?? 0,
  });

  useEffect(() => {
    if (!parentConversationId) return;
    // Each subagent has a chat of its own, so an event in another chat can mean that a subagent's state has changed.
    const reload = () =>
      void client.invalidateQueries({ queryKey: getDelegationsQueryKey(parentConversationId) });
    const onActivityChange = ({ conversationId }: { conversationId: string }) => {
      if (conversationId !== parentConversationId) reload();
    };
    const onVisibilityChange = () => {
      if (document.visibilityState === 'visible') reload();
    };
    userRealtimeChannel.on('conversationActivityChanged', onActivityChange);
    document.addEventListener('visibilitychange', onVisibilityChange);
    return () => {
      userRealtimeChannel.off('conversationActivityChanged', onActivityChange);
      document.removeEventListener('visibilitychange', onVisibilityChange);
    };
  }, [client, parentConversationId]);

  const runs = data ?? NONE;
  // A disabled query also counts as pending, hence the null check. After the first failure this
  // turns false although retries continue, so the loading state doesn't last through an outage.
  const isLoading = parentConversationId !== null && isPending && failureCount === 0;
  return useMemo(
    () => ({
      runs,
      activeCount: runs.filter(({ status }) => isQueuedOrRunning(status)).length,
      isLoading,
    }),
    [runs, isLoading],
  );
}
