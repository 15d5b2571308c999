import { isRecord } from './is-record';

/** Returns the claims in a JSON Web Token, or an empty object if there are none. The signature isn't checked. */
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
