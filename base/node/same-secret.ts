import { timingSafeEqual } from 'node:crypto';

/**
 * Compares two secrets in constant time. Otherwise, an attacker could find a secret piece by piece by measuring how
 * long the comparison takes.
 */
export function isSameSecret(given: string, expected: string): boolean {
  const [givenBytes, expectedBytes] = [Buffer.from(given), Buffer.from(expected)];
  return givenBytes.length === expectedBytes.length && timingSafeEqual(givenBytes, expectedBytes);
}
