import { useState } from 'react';

interface Attempt {
  tabId: string | null;
  work: Promise<unknown> | null;
  error: string | null;
}

/** The last thing that the user wanted of a tab: whether it is under way, and why it failed. */
export function useAttempt(tabId: string | null) {
  const none: Attempt = { tabId, work: null, error: null };
  const [last, setLast] = useState(none);
  const { work, error } = last.tabId === tabId ? last : none;
  return {
    isUnderWay: work !== null,
    error,
    forget: () => setLast(none),
    /** Answers whether it has worked. */
    async attempt(next: Promise<unknown>): Promise<boolean> {
      const end = (failure: string | null) =>
        setLast((now) => (now.work === next ? { ...now, work: null, error: failure } : now));
      setLast({ tabId, work: next, error: null });
      try {
        await next;
        end(null);
        return true;
      } catch (failure) {
        end((failure as Error).message);
        return false;
      }
    },
  };
}
