import { sameLoopbackOrigin } from '../../../shared/loopback-url';

/** Returns whether two URLs have the same origin. All names of this computer count as the same host. */
export function isSameSite(one: string, other: string): boolean {
  if (!URL.canParse(one) || !URL.canParse(other)) return false;
  const [a, b] = [new URL(one), new URL(other)];
  return a.origin === b.origin || sameLoopbackOrigin(a, b);
}
