import { isInApplication } from '../platform/main-process';
import { API_BASE_URL } from '../session/window-settings';
import { readStored, windowStorage, writeStored } from './window-storage';

const REMEMBERABLE = /^\/(?:agents|chat\/[A-Za-z0-9_-]+)?$/;

export const isRememberableRoute = (route: string) => REMEMBERABLE.test(route);

export const desktopRouteKey = (userId: string) =>
  `vostrel.desktop-route.v1:${JSON.stringify([API_BASE_URL, userId])}`;

/** Where the application opens again after a restart; an ordinary browser has its own address. */
export function rememberDesktopRoute(userId: string | null, route: string): void {
  const [path = ''] = route.split('?', 1);
  if (!isInApplication() || !userId || !isRememberableRoute(path)) return;
  writeStored(windowStorage('localStorage'), desktopRouteKey(userId), path);
}

export function restoreDesktopRoute(userId: string | null, route: string): string {
  if (!isInApplication() || !userId || route !== '/') return route;
  const stored = readStored(windowStorage('localStorage'), desktopRouteKey(userId));
  return stored && isRememberableRoute(stored) ? stored : '/';
}
