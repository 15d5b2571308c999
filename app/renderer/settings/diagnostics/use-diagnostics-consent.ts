import { useCallback, useEffect, useRef, useState } from 'react';
import type { DiagnosticsConsentStatus } from '../../../shared/channels/diagnostics';
import { diagnostics } from '../../services/platform/main-process';

/** The decision as the main process knows it, asked anew each time that the section is shown. */
export function useDiagnosticsConsent(active: boolean) {
  const [status, setStatus] = useState<DiagnosticsConsentStatus | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isChanging, setIsChanging] = useState(false);
  const latest = useRef(0);

  /** Of several requests under way only the last one counts. */
  const ask = useCallback(
    async (
      request: (
        door: NonNullable<ReturnType<typeof diagnostics>>,
      ) => Promise<DiagnosticsConsentStatus>,
      failure: string,
    ): Promise<boolean> => {
      const door = diagnostics();
      if (!door) return true;
      latest.current += 1;
      const own = latest.current;
      const isCurrent = () => own === latest.current;
      try {
        const answer = await request(door);
        if (isCurrent()) setStatus(answer);
        return true;
      } catch {
        if (isCurrent()) setError(failure);
        return !isCurrent();
      }
    },
    [],
  );

  useEffect(() => {
    if (!active) return;
    void ask((door) => door.getConsent(), 'Diagnostics consent is currently unavailable.');
  }, [active, ask]);

  return {
    status,
    error,
    isChanging,
    retry() {
      setError(null);
      void ask((door) => door.getConsent(), 'Cannot check diagnostic sharing. Please try again.');
    },
    async change(enabled: boolean) {
      setError(null);
      setIsChanging(true);
      const failure = enabled
        ? 'Could not enable diagnostics.'
        : 'Diagnostics are disabled locally and will retry server sync.';
      const isDone = await ask((door) => door.setConsent(enabled), failure);
      // Switched off it is all the same: the section must not go on saying that logs are shared.
      if (!isDone && !enabled) await ask((door) => door.getConsent(), failure);
      setIsChanging(false);
    },
  };
}
