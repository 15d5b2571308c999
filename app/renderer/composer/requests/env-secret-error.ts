const ENV_SECRET_MAX_BYTES = 8 * 1024;
export const ENV_SECRET_LINE_BREAK_ERROR =
  'Secret values cannot contain line breaks. Use a single-line or base64-encoded value.';

/** Returns why a secret can't be saved in the `.env` file, or null if it can. */
export function getEnvSecretError(secret: string): string | null {
  if (new TextEncoder().encode(secret).length > ENV_SECRET_MAX_BYTES) {
    return `Secret values must be ${ENV_SECRET_MAX_BYTES.toLocaleString()} bytes or less.`;
  }
  return /[\r\n]/.test(secret) ? ENV_SECRET_LINE_BREAK_ERROR : null;
}
