import { keptTexts } from '../kept-texts/texts-of-account';
import { isInApplication } from '../platform/main-process';
import { API_BASE_URL } from '../session/window-settings';
import { readStored, windowStorage } from './window-storage';

const REMEMBERABLE = /^\/(?:agents|chat\/[A-Za-z0-9_-]+)?$/;

export const isRememberableRoute = (route: string) => REMEMBERABLE.test(route);

/** Where earlier versions kept it. */
export const formerRouteKey = (userId: string) =>
  `vostrel.desktop-route.v1:${JSON.stringify([API_BASE_URL, userId])}`;

/**
 * Where the application opens again after a restart; an ordinary browser has its own address. It is
 * kept with the texts: after a crash the user finds the field that they were writing in.
 */
export function rememberDesktopRoute(userId: string | null, route: string): void {
  const [path = ''] = route.split('?', 1);
  if (!isInApplication() || !userId || !isRememberableRoute(path)) return;
  keptTexts(userId).write('route', '', path);
}

export function restoreDesktopRoute(userId: string | null, route: string): string {
  if (!isInApplication() || !userId || route !== '/') return route;
  const stored =
    keptTexts(userId).read('route', '') ??
    readStored(windowStorage('localStorage'), formerRouteKey(userId));
  return stored && isRememberableRoute(stored) ? stored : '/';
}
