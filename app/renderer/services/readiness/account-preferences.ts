import { useEffect, useState } from 'react';
import type { ModelSelection } from '../cloud/credentials/model-selection';
import { authApi } from '../session/auth-api';
import { useOnAuthRecovered } from '../session/on-auth-recovered';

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

/** The signed-in account's defaults for new work. */
export function useAccountPreferences(): AccountPreferences {
  const [answer, setAnswer] = useState<PreferencesAnswer | null>(null);

  const load = (signal?: AbortSignal) => {
    authApi.getMyPreferences(signal).then(
      // A choice that was saved meanwhile is newer.
      (loaded) => setAnswer((known) => known ?? (loaded as unknown as PreferencesAnswer)),
      () => {},
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: loaded once
  useEffect(() => {
    const leaving = new AbortController();
    load(leaving.signal);
    return () => leaving.abort();
  }, []);
  useOnAuthRecovered(() => {
    if (!answer) load();
  });

  return {
    preferences: answer?.preferences ?? FALLBACK,
    isPersisted: answer?.is_persisted ?? false,
    isUsingFallback: answer === null,
    async savePreferences(changes) {
      const saved = (await authApi.updateMyPreferences(changes)) as unknown as PreferencesAnswer;
      setAnswer(saved);
      return saved;
    },
  };
}
