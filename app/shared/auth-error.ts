import { isRecord } from '../../base/common/is-record';

/**
 * The errors that can occur when the user signs in or connects another login method. The last two occur on this
 * computer; the others are defined by the cloud service.
 */
export const AUTH_ERROR_CODES = [
  'account_exists',
  'email_not_verified',
  'email_mismatch',
  'invalid_state',
  'user_disabled',
  'auth_cancelled',
  'auth_failed',
  'disk_full',
  'key_store_away',
] as const;

export const AUTH_ERROR_PROVIDERS = ['github', 'google'] as const;

export type AuthErrorCode = (typeof AUTH_ERROR_CODES)[number];
export type AuthErrorProvider = (typeof AUTH_ERROR_PROVIDERS)[number];

export interface AuthLoginError {
  code: AuthErrorCode;
  provider?: AuthErrorProvider;
}

/** A login error with an id. The main process keeps the error until the window has acknowledged this id. */
export interface LoginErrorEnvelope {
  id: string;
  error: AuthLoginError;
}

const isOneOf = <Value extends string>(values: readonly Value[], value: unknown): value is Value =>
  (values as readonly unknown[]).includes(value);

export function parseAuthLoginError(value: unknown): AuthLoginError | null {
  if (!isRecord(value) || !isOneOf(AUTH_ERROR_CODES, value.code)) return null;
  if (value.provider === undefined) return { code: value.code };
  if (!isOneOf(AUTH_ERROR_PROVIDERS, value.provider)) return null;
  return { code: value.code, provider: value.provider };
}

export function parsePendingLoginErrorEnvelope(value: unknown): LoginErrorEnvelope | null {
  if (!isRecord(value) || typeof value.id !== 'string' || value.id === '') return null;
  const error = parseAuthLoginError(value.error);
  return error && { id: value.id, error };
}
