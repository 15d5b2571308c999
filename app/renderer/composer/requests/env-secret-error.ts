const ENV_SECRET_MAX_BYTES = 8 * 1024;
export const ENV_SECRET_LINES =
  'Secret values cannot contain line breaks. Use a single-line or base64-encoded value.';

/** Why a secret can't be written into the file. */
export function envSecretError(value: string): string | null {
  if (new TextEncoder().encode(value).length > ENV_SECRET_MAX_BYTES) {
    return `Secret values must be ${ENV_SECRET_MAX_BYTES.toLocaleString()} bytes or less.`;
  }
  return /[\r\n]/.test(value) ? ENV_SECRET_LINES : null;
}
