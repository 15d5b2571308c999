import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { isFailing } from '../../services/cloud/account-query-client';
import type { PublishAllowance } from '../../services/cloud/deployments/deployment-run';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

const TIMEOUT_MS = 15_000;
const FRESH_MS = 30_000;
const LIMIT_KEY = 'vostrel.publish-limit';

export interface AllowanceState {
  allowance: PublishAllowance | undefined;
  error: string | null;
}

/** Returns whether the user's plan may limit the number of published projects. Returns true while that is unknown. */
export const mayPlanLimitPublishing = (): boolean =>
  readStoredText(getWindowStorage('localStorage'), LIMIT_KEY) !== 'no';

async function loadAllowance(signal: AbortSignal): Promise<PublishAllowance> {
  const allowance = await deploymentsApi.usage(
    AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
  );
  const answer = allowance.limit === null ? 'no' : 'yes';
  writeStoredText(getWindowStorage('localStorage'), LIMIT_KEY, answer);
  return allowance;
}

/** Loads how many projects the account's plan allows the user to publish. The result is cached for all projects. */
export function usePublishAllowance(isEnabled: boolean) {
  const usage = useQuery({
    queryKey: ['deployment-usage'],
    queryFn: ({ signal }) => loadAllowance(signal),
    enabled: isEnabled,
    staleTime: FRESH_MS,
    refetchOnWindowFocus: 'always',
    refetchOnReconnect: 'always',
  });
  const { data, refetch } = usage;
  const hasFailed = isFailing(usage);
  const allowance: AllowanceState = useMemo(
    () => ({
      allowance: data,
      error: hasFailed ? 'Could not refresh publish allowance. Retrying automatically.' : null,
    }),
    [data, hasFailed],
  );
  return { allowance, refetch };
}

export const hasFreePublishSlot = (
  { available, projects }: PublishAllowance,
  projectId: string | null,
): boolean => available > 0 || projects.some(({ project_id }) => project_id === projectId);

/** Returns why the plan doesn't allow publishing the project, or null if it does. */
export function getPublishLimitError(
  allowance: PublishAllowance | undefined,
  projectId: string,
): string | null {
  if (!allowance || hasFreePublishSlot(allowance, projectId)) return null;
  const { plan_name, limit, projects } = allowance;
  const holders = projects.map(({ project_name }) => project_name).join(', ');
  const by = holders ? ` by ${holders}` : '';
  return `${plan_name} plan: all ${limit} publish slots are used${by}. Unpublish an existing app before publishing this project.`;
}
