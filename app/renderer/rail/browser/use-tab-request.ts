import { useState } from 'react';

interface Attempt {
  tabId: string | null;
  work: Promise<unknown> | null;
  error: string | null;
}

/** Tracks the user's last request for a tab: whether it is in progress, and why it failed. */
export function useTabRequest(tabId: string | null) {
  const none: Attempt = { tabId, work: null, error: null };
  const [last, setLast] = useState(none);
  const { work, error } = last.tabId === tabId ? last : none;
  return {
    isUnderWay: work !== null,
    error,
    forget: () => setLast(none),
    /** Waits for a request, and returns whether it has succeeded. */
    async attempt(next: Promise<unknown>): Promise<boolean> {
      const finish = (failure: string | null) =>
        setLast((now) => (now.work === next ? { ...now, work: null, error: failure } : now));
      setLast({ tabId, work: next, error: null });
      try {
        await next;
        finish(null);
        return true;
      } catch (failure) {
        finish((failure as Error).message);
        return false;
      }
    },
  };
}
