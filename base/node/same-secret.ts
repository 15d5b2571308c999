import { timingSafeEqual } from 'node:crypto';

/** Takes as long for a wrong text as for the right one, so that nobody finds it bit by bit. */
export function isSameSecret(given: string, expected: string): boolean {
  const [shown, meant] = [Buffer.from(given), Buffer.from(expected)];
  return shown.length === meant.length && timingSafeEqual(shown, meant);
}
