import { useState } from 'react';

interface Attempt {
  tabId: string | null;
  work: Promise<unknown> | null;
  error: string | null;
}

/** Tracks the user's last request for a tab: whether it is in progress, and why it failed. */
export function useTabRequest(tabId: string | null) {
  const none: Attempt = { tabId, work: null, error: null };
  const [lastRequest, setLastRequest] = useState(none);
  const { work, error } = lastRequest.tabId === tabId ? lastRequest : none;
  return {
    isUnderWay: work !== null,
    error,
    forget: () => setLastRequest(none),
    /** Waits for a request, and returns whether it has succeeded. */
    async attempt(request: Promise<unknown>): Promise<boolean> {
      const finish = (failure: string | null) =>
        setLastRequest((current) =>
          current.work === request ? { ...current, work: null, error: failure } : current,
        );
      setLastRequest({ tabId, work: request, error: null });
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
