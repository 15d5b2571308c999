import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { cloudApi } from '../../services/cloud/cloud-api';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { isActiveStatus } from './activity-status';

const MOST_RUNS = 20;
const DEADLINE_MS = 15_000;
const WORKING_MS = 2_500;
const RESTING_MS = 30_000;
const FAILED_MS = [5_000, 10_000, 20_000, 30_000];

export interface DelegatedAgentRuns {
  runs: readonly DelegationRun[];
  /** Those that wait or work. */
  activeCount: number;
  isLoading: boolean;
}

const NONE: readonly DelegationRun[] = [];

export const delegationsKey = (parentId: string | null) => ['delegations', parentId];

async function readRuns(parentId: string, signal: AbortSignal): Promise<DelegationRun[]> {
  const until = AbortSignal.any([signal, AbortSignal.timeout(DEADLINE_MS)]);
  try {
    const answer = await cloudApi.listDelegations(parentId, { limit: MOST_RUNS }, until);
    return answer.delegations;
  } catch (error) {
    if (!signal.aborted) console.error('Failed to load delegated agents:', error);
    throw error;
  }
}

/** The work that a chat's agent has handed to other agents. Nobody asks while the window is hidden. */
export function useDelegatedAgentRuns(parentId: string | null): DelegatedAgentRuns {
  const client = useQueryClient();
  const { data, isPending, failureCount } = useQuery({
    queryKey: delegationsKey(parentId),
    queryFn: ({ signal }) => readRuns(parentId ?? '', signal),
    enabled: parentId !== null,
    refetchInterval: ({ state }) =>
      state.data?.some(({ status }) => isActiveStatus(status)) ? WORKING_MS : RESTING_MS,
    refetchOnWindowFocus: false,
    retry: true,
    retryDelay: (failures) => FAILED_MS[Math.min(failures, FAILED_MS.length - 1)] ?? 0,
  });

  useEffect(() => {
    if (!parentId) return;
    // An agent that begins or ends has a conversation of its own, which says so.
    const read = () => void client.invalidateQueries({ queryKey: delegationsKey(parentId) });
    const hear = ({ conversationId }: { conversationId: string }) => {
      if (conversationId !== parentId) read();
    };
    // Also in the pause after a failure, which would go on otherwise.
    const look = () => {
      if (document.visibilityState === 'visible') read();
    };
    userRealtimeChannel.on('conversationActivityChanged', hear);
    document.addEventListener('visibilitychange', look);
    return () => {
      userRealtimeChannel.off('conversationActivityChanged', hear);
      document.removeEventListener('visibilitychange', look);
    };
  }, [client, parentId]);

  const runs = data ?? NONE;
  const isLoading = parentId !== null && isPending && failureCount === 0;
  return useMemo(
    () => ({
      runs,
      activeCount: runs.filter(({ status }) => isActiveStatus(status)).length,
      isLoading,
    }),
    [runs, isLoading],
  );
}
