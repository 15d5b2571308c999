import type { AppRoute } from '../navigation/app-route';

export interface Screen {
  screenName: string;
  /** Sent to the analytics service, so it must not contain IDs. */
  path: string;
  /** The analytics service counts a new screen view when this key changes. */
  screenKey?: string;
}

export function getAnalyticsScreen(page: AppRoute['page'], conversationId: string | null): Screen {
  if (page === 'settings' || page === 'agents') {
    return { screenName: page, path: `/${page}`, screenKey: page };
  }
  if (conversationId) {
    return {
      screenName: 'chat',
      path: '/chat/:conversation',
      screenKey: `chat:${conversationId}`,
    };
  }
  return { screenName: 'home', path: '/', screenKey: 'home' };
}
