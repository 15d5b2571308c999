import { useEffect, useRef } from 'react';
import { identifyAnalyticsUser, resetAnalytics } from '../analytics/analytics';
import { bootSupportChat, shutdownSupportChat } from '../support-chat/support-chat';
import type { AuthState } from './auth-session';

/** Passes the signed-in user to analytics and the support chat. When the user signs out, resets both. */
export function useReportUserToAnalyticsAndSupport({ status, user }: AuthState): void {
  const previousStatus = useRef(status);
  useEffect(() => {
    const wasSignedIn = previousStatus.current === 'authenticated';
    previousStatus.current = status;
    if (status === 'authenticated' && user?.id) {
      identifyAnalyticsUser(user);
      bootSupportChat(user);
    } else if (wasSignedIn && ['unauthenticated', 'reauthentication_required'].includes(status)) {
      resetAnalytics();
      shutdownSupportChat();
    }
  }, [status, user]);
}
