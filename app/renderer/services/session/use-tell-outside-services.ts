/*
 * Compares each sign-in status with the one before it, so that a window that starts signed out
 * resets nothing.
 */
import { useEffect, useRef } from 'react';
import { identifyAnalyticsUser, resetAnalytics } from '../analytics/analytics';
import { bootSupportChat, shutdownSupportChat } from '../support-chat/support-chat';
import type { AuthState } from './auth-session';

/** Analytics and support chat know who is signed in, and forget them at the end. */
export function useTellOutsideServices({ status, user }: AuthState): void {
  const before = useRef(status);
  useEffect(() => {
    const wasSignedIn = before.current === 'authenticated';
    // Must come after the old value is read, or `wasSignedIn` would describe the new status.
    before.current = status;
    if (status === 'authenticated' && user?.id) {
      identifyAnalyticsUser(user);
      // Runs again for each new `user` object, but a boot with an unchanged ID sends nothing.
      bootSupportChat(user);
    } else if (wasSignedIn && ['unauthenticated', 'reauthentication_required'].includes(status)) {
      resetAnalytics();
      shutdownSupportChat();
    }
  }, [status, user]);
}
