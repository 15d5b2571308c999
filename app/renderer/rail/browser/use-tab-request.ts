import { useState } from 'react';

interface TabRequest {
  tabId: string | null;
  /** The running request, or null if it has ended. */
  running: Promise<unknown> | null;
  error: string | null;
}

/** Tracks the user's last request for a tab: whether it is in progress, and why it failed. */
export function useBrowserTabActionStatus(tabId: string | null) {
  const noRequest: TabRequest = { tabId, running: null, error: null };
  const [lastRequest, setLastRequest] = useState(noRequest);
  const { running, error } = lastRequest.tabId === tabId ? lastRequest : noRequest;
  return {
    isUnderWay: running !== null,
    error,
    forget: () => setLastRequest(noRequest),
    /** Waits for a request, shows its error if it fails, and returns whether it has succeeded. */
    async trackRequest(request: Promise<unknown>): Promise<boolean> {
      // Ignores the result if another request has begun in the meantime.
      const finish = (failure: string | null) =>
        setLastRequest((latest) =>
          latest.running === request ? { ...latest, running: null, error: failure } : latest,
        );
      setLastRequest({ tabId, running: request, error: null });
      try {
        await request;
        finish(null);
        return true;
      } catch (failure) {
        finish((failure as Error).message);
        return false;
      }
    },
  };
}
