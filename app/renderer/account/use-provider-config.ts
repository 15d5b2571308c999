import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { getRetryInterval, isFailing } from '../services/cloud/account-query-client';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import {
  type CredentialReadiness,
  providerAvailabilityFromConfig,
} from '../services/cloud/credentials/provider-configuration';
import { useRefetchOnFocus } from '../services/cloud/use-refetch-on-focus';
import { useOptionalUserPreferences } from './preferences/user-preferences';

interface ProviderConfig {
  readiness: CredentialReadiness;
  availableProviders: ProviderAvailability;
}

const QUERY_KEY = ['provider-config'];
const REFRESH_INTERVAL_MS = 60_000;
/** The refresh interval while the models of a subscription are missing or outdated. */
const SHORT_REFRESH_INTERVAL_MS = 15_000;

const UNKNOWN: ProviderAvailability = {
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: { provider: 'openai', model_id: 'openai_gpt_6_1_sol' },
  model_catalog: [],
};

async function readProviderConfig(): Promise<ProviderConfig> {
  const readiness = await cloudApi.getReadiness();
  return { readiness, availableProviders: providerAvailabilityFromConfig(readiness) };
}

function getRefreshInterval(config: ProviderConfig | undefined): number {
  const status = config?.readiness.machine?.codex?.model_discovery_status;
  return status === 'failed' || status === 'cached'
    ? SHORT_REFRESH_INTERVAL_MS
    : REFRESH_INTERVAL_MS;
}

/** Returns the AI providers and models that the user can use. */
export function useProviderConfig() {
  const query = useQuery({
    queryKey: QUERY_KEY,
    queryFn: readProviderConfig,
    staleTime: SHORT_REFRESH_INTERVAL_MS,
    refetchInterval: (current) =>
      getRetryInterval(current) || getRefreshInterval(current.state.data),
  });
  const { data, error, isFetching, refetch } = query;
  useRefetchOnFocus(refetch);

  const enabled_model_ids = useOptionalUserPreferences()?.preferences.enabled_model_ids;
  const known = data?.availableProviders ?? UNKNOWN;
  const availableProviders = useMemo(
    () => (enabled_model_ids ? { ...known, enabled_model_ids } : known),
    [known, enabled_model_ids],
  );

  return {
    /** Null until it is loaded. */
    readiness: data?.readiness ?? null,
    availableProviders,
    providersLoaded: data !== undefined,
    /** Whether nothing is loaded yet, because the requests fail. */
    haveProvidersFailed: data === undefined && isFailing(query),
    isLoading: isFetching && !data,
    error,
    async refreshCredentialState(): Promise<CredentialReadiness | null> {
      const { data: read, isError } = await refetch();
      return isError ? null : (read?.readiness ?? null);
    },
  };
}
