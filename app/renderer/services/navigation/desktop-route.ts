/*
 * Carries the desktop application's route over a restart, separately for each user. Outside the
 * desktop application, or without a user, nothing is stored and the given route comes back
 * unchanged. The same pattern checks the path on writing and on reading.
 */
import { getUnsentTexts } from '../kept-texts/texts-of-account';
import { isDesktopApplication } from '../platform/main-process';
import { API_BASE_URL } from '../session/window-settings';
import { getWindowStorage, readStoredText } from './window-storage';

/**
 * Accepts `/`, `/agents` and `/chat/c1`, but not `/chat/` or `/settings`.
 */
const REMEMBERABLE_ROUTE = /^\/(?:agents|chat\/[A-Za-z0-9_-]+)?$/;

export const isRememberableRoute = (route: string) => REMEMBERABLE_ROUTE.test(route);

/** Returns the `localStorage` key under which earlier versions stored the route. */
export const getLegacyRouteStorageKey = (userId: string) =>
  `vostrel.desktop-route.v1:${JSON.stringify([API_BASE_URL, userId])}`;

export function rememberDesktopRoute(userId: string | null, route: string): void {
  // The pattern allows no query, so `/chat/c1?prompt=p` is reduced to `/chat/c1` first.
  const [path = ''] = route.split('?', 1);
  if (!isDesktopApplication() || !userId || !isRememberableRoute(path)) return;
  getUnsentTexts(userId).write('route', '', path);
}

export function restoreDesktopRoute(userId: string | null, route: string): string {
  // Any route other than `/` is an explicit destination and wins over the stored one.
  if (!isDesktopApplication() || !userId || route !== '/') return route;
  const stored =
    getUnsentTexts(userId).read('route', '') ??
    readStoredText(getWindowStorage('localStorage'), getLegacyRouteStorageKey(userId));
  return stored && isRememberableRoute(stored) ? stored : '/';
}
