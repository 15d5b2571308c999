import { useEffect, useEffectEvent } from 'react';
import { isDesktopApplication } from '../platform/main-process';
import { authSession } from './auth-session';

const refreshStatus = () => authSession.getLastRefreshState().status;
const userId = () => authSession.getState().user?.id;

/**
 * Calls the callback when the access token can be renewed again, or when the network is back, so that components can
 * load the data that was unavailable.
 */
export function useOnAuthRecovered(callback: () => void): void {
  const onRecovered = useEffectEvent(callback);

  useEffect(() => {
    if (!isDesktopApplication()) return;
    let lastStatus = refreshStatus();
    let lastUserId = userId();
    const unsubscribe = authSession.subscribe(() => {
      const isRecovered =
        userId() === lastUserId && lastStatus === 'transient' && refreshStatus() === 'ok';
      lastStatus = refreshStatus();
      lastUserId = userId();
      if (isRecovered) onRecovered();
    });
    const onOnline = () => {
      if (authSession.isAccessTokenFresh()) onRecovered();
    };
    window.addEventListener('online', onOnline);
    return () => {
      unsubscribe();
      window.removeEventListener('online', onOnline);
    };
  }, []);
}
