import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { DiagnosticsConsentStatus } from '../../../shared/channels/diagnostics';
import { diagnostics } from '../../services/platform/main-process';
import { consentDecisions } from '../../services/session/consent-decisions';

type Door = NonNullable<ReturnType<typeof diagnostics>>;

const READ_AGAIN_MS = 5000;

const read = (door: Door) => door.getConsent();

/** The decision as the main process knows it, asked anew each time that the section is shown. */
export function useDiagnosticsConsent(active: boolean) {
  const [status, setStatus] = useState<DiagnosticsConsentStatus | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isChanging, setIsChanging] = useState(false);
  const latest = useRef(0);

  /** Of several requests under way only the last one counts. */
  const ask = useCallback(
    async (request: (door: Door) => Promise<DiagnosticsConsentStatus>, failure: string) => {
      const door = diagnostics();
      if (!door) return;
      latest.current += 1;
      const own = latest.current;
      const answer = await request(door).catch(() => null);
      if (own !== latest.current) return;
      if (answer) setStatus(answer);
      else setError(failure);
    },
    [],
  );

  // What was agreed to at the sign-in may come into force while the section is shown.
  const decisions = useSyncExternalStore(consentDecisions.subscribe, consentDecisions.getSnapshot);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each decision is a new answer
  useEffect(() => {
    if (active) void ask(read, 'Diagnostics consent is currently unavailable.');
  }, [active, ask, decisions]);

  // The cloud service is away: what is missing comes by itself once it is there again.
  const isUnread = status === null && error !== null;
  const isWaiting = active && !isChanging && (isUnread || status?.pendingSync === true);
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setInterval(async () => {
      const before = latest.current;
      const answer = await diagnostics()
        ?.getConsent()
        .catch(() => null);
      if (!answer || before !== latest.current) return;
      setStatus(answer);
      if (isUnread) setError(null);
    }, READ_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isWaiting, isUnread]);

  return {
    status,
    error,
    isChanging,
    retry() {
      setError(null);
      void ask(read, 'Cannot check diagnostic sharing. Please try again.');
    },
    async change(enabled: boolean) {
      setError(null);
      setIsChanging(true);
      if (enabled) await ask((door) => door.setConsent(true), 'Could not enable diagnostics.');
      else await ask(disable, 'Diagnostics are disabled locally and will retry server sync.');
      setIsChanging(false);
    },
  };
}

/** Without the cloud service it is off all the same, and the decision then says what is missing. */
async function disable(door: Door): Promise<DiagnosticsConsentStatus> {
  try {
    return await door.setConsent(false);
  } catch (error) {
    const status = await door.getConsent();
    if (status.state === 'allowed') throw error;
    return status;
  }
}
