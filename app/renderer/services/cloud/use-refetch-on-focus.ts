import type { UseQueryResult } from '@tanstack/react-query';
import { useEffect } from 'react';

/**
 * Repeats a query each time the window gets the focus, because the user may have changed something on a website in the
 * meantime. The option `refetchOnWindowFocus` does this only if the window was completely hidden before.
 */
export function useRefetchOnFocus(refetch: UseQueryResult['refetch'], isEnabled = true): void {
  useEffect(() => {
    if (!isEnabled) return;
    // Doesn't cancel a running request, because another component may have started one at the same moment.
    const repeatQuery = () => void refetch({ cancelRefetch: false });
    window.addEventListener('focus', repeatQuery);
    return () => window.removeEventListener('focus', repeatQuery);
  }, [refetch, isEnabled]);
}
