import { sameLoopbackOrigin } from '../../../shared/loopback-url';

/**
 * Returns whether two URLs have the same origin. Names of this computer, such as `localhost` and `127.0.0.1`, count as
 * the same host.
 */
export function isSameSite(firstUrl: string, secondUrl: string): boolean {
  if (!URL.canParse(firstUrl) || !URL.canParse(secondUrl)) return false;
  const [a, b] = [new URL(firstUrl), new URL(secondUrl)];
  return a.origin === b.origin || sameLoopbackOrigin(a, b);
}
