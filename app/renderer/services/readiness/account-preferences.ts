import { useQuery, useQueryClient } from '@tanstack/react-query';
import type { ModelSelection } from '../cloud/credentials/model-selection';
import { authApi } from '../session/auth-api';

export interface Preferences {
  default_model_selection?: ModelSelection;
  default_coding_agent?: string;
  default_funding_mode?: string;
}

interface PreferencesAnswer {
  preferences: Preferences;
  /** Whether the account has chosen, or these are the service's own defaults. */
  is_persisted: boolean;
}

export interface AccountPreferences {
  preferences: Preferences;
  isPersisted: boolean;
  /** The service has not told them. */
  isUsingFallback: boolean;
  savePreferences(changes: Preferences): Promise<PreferencesAnswer>;
}

const FALLBACK: Preferences = { default_coding_agent: 'codex' };

const QUERY_KEY = ['account-preferences'];

/** The signed-in account's defaults for new work; all screens have the same ones. */
export function useAccountPreferences(): AccountPreferences {
  const client = useQueryClient();
  const { data } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: async ({ signal }) =>
      (await authApi.getMyPreferences(signal)) as unknown as PreferencesAnswer,
    staleTime: Infinity,
  });
  return {
    preferences: data?.preferences ?? FALLBACK,
    isPersisted: data?.is_persisted ?? false,
    isUsingFallback: data === undefined,
    async savePreferences(changes) {
      const saved = (await authApi.updateMyPreferences(changes)) as unknown as PreferencesAnswer;
      // A read that is under way may be older.
      await client.cancelQueries({ queryKey: QUERY_KEY });
      client.setQueryData(QUERY_KEY, saved);
      return saved;
    },
  };
}
