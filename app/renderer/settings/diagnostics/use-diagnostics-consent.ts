import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { DiagnosticsConsentStatus } from '../../../shared/channels/diagnostics';
import { diagnostics } from '../../services/platform/main-process';
import { loginPageConsentCount } from '../../services/session/consent-decisions';

type DiagnosticsApi = NonNullable<ReturnType<typeof diagnostics>>;

const READ_AGAIN_MS = 5000;

const read = (api: DiagnosticsApi) => api.getConsent();

/** Manages the user's consent to share logs. Requests the current status whenever the section is opened. */
export function useDiagnosticsConsent(isSectionOpen: boolean) {
  const [status, setStatus] = useState<DiagnosticsConsentStatus | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isChanging, setIsChanging] = useState(false);
  const latestRequest = useRef(0);

  /** Sends a request and shows its result. If another request was sent in the meantime, ignores the result. */
  const sendRequest = useCallback(
    async (
      request: (api: DiagnosticsApi) => Promise<DiagnosticsConsentStatus>,
      failure: string,
    ) => {
      const api = diagnostics();
      if (!api) return;
      latestRequest.current += 1;
      const requestNumber = latestRequest.current;
      const answer = await request(api).catch(() => null);
      if (requestNumber !== latestRequest.current) return;
      if (answer) setStatus(answer);
      else setError(failure);
    },
    [],
  );

  const decisions = useSyncExternalStore(
    loginPageConsentCount.subscribe,
    loginPageConsentCount.getSnapshot,
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: must read the status again after each decision
  useEffect(() => {
    if (isSectionOpen) void sendRequest(read, 'Diagnostics consent is currently unavailable.');
  }, [isSectionOpen, sendRequest, decisions]);

  const isUnread = status === null && error !== null;
  const isWaiting = isSectionOpen && !isChanging && (isUnread || status?.pendingSync === true);
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setInterval(async () => {
      const before = latestRequest.current;
      const answer = await diagnostics()
        ?.getConsent()
        .catch(() => null);
      if (!answer || before !== latestRequest.current) return;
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
      void sendRequest(read, 'Cannot check diagnostic sharing. Please try again.');
    },
    async change(enabled: boolean) {
      setError(null);
      setIsChanging(true);
      if (enabled)
        await sendRequest((door) => door.setConsent(true), 'Could not enable diagnostics.');
      else
        await sendRequest(disable, 'Diagnostics are disabled locally and will retry server sync.');
      setIsChanging(false);
    },
  };
}

/**
 * Stops sharing diagnostics. If sharing is already disabled on this computer, ignores errors from the cloud service,
 * because no more diagnostics are sent anyway.
 */
async function disable(api: DiagnosticsApi): Promise<DiagnosticsConsentStatus> {
  try {
    return await api.setConsent(false);
  } catch (error) {
    const status = await api.getConsent();
    if (status.state === 'allowed') throw error;
    return status;
  }
}
