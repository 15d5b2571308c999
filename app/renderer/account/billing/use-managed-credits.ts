import { useQuery } from '@tanstack/react-query';
import { useCallback, useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { CreditWallet } from '../../services/cloud/credentials/credits';
import { ApiResponseError } from '../../services/session/api-error';
import { useAuth } from '../../services/session/auth-provider';
import { type BillingSummary, billingApi } from './billing-api';

const STALE_AFTER_MS = 30_000;
const CACHED_MS = 600_000;

const useAccountId = () => useAuth().user?.id ?? null;

/** Reads the account's plan, its balance and the available payment options. */
export function useBillingSummary() {
  const accountId = useAccountId();
  return useQuery({
    queryKey: ['billing', accountId],
    queryFn: ({ signal }) => billingApi.summary(true, signal),
    enabled: accountId !== null,
    staleTime: STALE_AFTER_MS,
    gcTime: CACHED_MS,
    refetchInterval: STALE_AFTER_MS,
    refetchOnWindowFocus: 'always',
    refetchOnReconnect: 'always',
    retry: false,
  });
}

/** Reads which features the account may use. */
export function useEntitlements() {
  const accountId = useAccountId();
  const query = useQuery({
    queryKey: ['entitlements', accountId],
    queryFn: ({ signal }) => billingApi.entitlements(signal),
    enabled: accountId !== null,
    staleTime: STALE_AFTER_MS,
    retry: false,
  });
  return { ...query, decision: (feature: string) => query.data?.decisions[feature] };
}

/** Returns 'unavailable' if the cloud service doesn't support credits, and 'error' for any other failure. */
export const classifyCreditsFailure = (error: unknown): 'unavailable' | 'error' =>
  error instanceof ApiResponseError && [404, 501].includes(error.status) ? 'unavailable' : 'error';

export interface ManagedCredits {
  status: 'unavailable' | 'loading' | 'ready' | 'error';
  /** The last known credits. They are stale if reading them again has failed. */
  summary: CreditWallet | null;
  error: string | null;
  refreshing: boolean;
  billing: BillingSummary | null;
  billingEnabled: boolean;
  cloudAgentsAllowed: boolean | undefined;
  refresh(): void;
  /** Waits until the cloud service has probably updated the credits, and then reads them again. */
  refreshAfterUsage(): void;
}

interface WalletRead {
  data?: CreditWallet;
  error: Error | null;
}

/** Returns the last known credits and their status. If reading them has failed, they are marked as stale. */
export function getCreditsStatus(
  { data, error }: WalletRead,
  isEnabled: boolean,
): Pick<ManagedCredits, 'status' | 'summary' | 'error'> {
  if (!isEnabled) return { status: 'unavailable', summary: null, error: null };
  const message = error?.message ?? null;
  if (data) {
    return {
      status: 'ready',
      summary: error ? { ...data, stale: true } : data,
      error: message,
    };
  }
  return {
    status: error ? classifyCreditsFailure(error) : 'loading',
    summary: null,
    error: message,
  };
}

/** Provides the account's remaining credits, and reads them again at the intervals that the cloud service specifies. */
export function useManagedCredits(): ManagedCredits {
  const accountId = useAccountId();
  const { data: billing = null } = useBillingSummary();
  const cloudAgents = useEntitlements().decision('cloud_agents');
  const isEnabled = accountId !== null && billing?.enabled === true;
  const pace = billing?.usage_refresh;
  const wallet = useQuery({
    queryKey: ['managed-inference-credits', accountId],
    queryFn: () => cloudApi.getManagedInferenceCredits(true),
    enabled: isEnabled,
    staleTime: 2 * STALE_AFTER_MS,
    gcTime: CACHED_MS,
    refetchOnWindowFocus: 'always',
    refetchInterval: ({ state }) =>
      (state.data?.included_usage?.syncing
        ? pace?.pending_interval_ms
        : pace?.visible_interval_ms) ?? false,
    retry: false,
  });

  const { refetch } = wallet;
  const refresh = useCallback(() => {
    if (isEnabled) void refetch({ cancelRefetch: false });
  }, [isEnabled, refetch]);
  const latest = useLatest({ refresh, delay: pace?.after_usage_debounce_ms ?? 0 });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const refreshAfterUsage = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => latest().refresh(), latest().delay);
  }, [latest]);

  return {
    ...getCreditsStatus({ data: wallet.data, error: wallet.error }, isEnabled),
    refreshing: wallet.isFetching,
    billing,
    billingEnabled: billing?.enabled === true,
    cloudAgentsAllowed: cloudAgents?.enabled,
    refresh,
    refreshAfterUsage,
  };
}
