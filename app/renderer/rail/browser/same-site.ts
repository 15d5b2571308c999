import { sameLoopbackOrigin } from '../../../shared/loopback-url';

/** Whether both are pages of one site, by whichever name of this computer. */
export function isSameSite(one: string, other: string): boolean {
  if (!URL.canParse(one) || !URL.canParse(other)) return false;
  const [a, b] = [new URL(one), new URL(other)];
  return a.origin === b.origin || sameLoopbackOrigin(a, b);
}
