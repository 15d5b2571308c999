import { isRecord } from './is-record';

/** What the token says of itself, or nothing; its signature is its issuer's concern. */
export function readTokenClaims(token: string | null | undefined): Record<string, unknown> {
  try {
    const payload = token?.split('.')[1] ?? '';
    const binary = atob(payload.replaceAll('-', '+').replaceAll('_', '/'));
    const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0));
    const claims: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isRecord(claims) ? claims : {};
  } catch {
    return {};
  }
}
