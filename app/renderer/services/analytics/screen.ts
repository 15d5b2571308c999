import type { AppRoute } from '../navigation/app-route';

export interface Screen {
  screenName: string;
  /** Without ids: it tells the kind of screen, not which one. */
  path: string;
  /** Another key is another view. */
  screenKey?: string;
}

export function screenOf(page: AppRoute['page'], conversationId: string | null): Screen {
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
