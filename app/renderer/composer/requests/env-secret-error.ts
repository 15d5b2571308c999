const ENV_SECRET_MAX_BYTES = 8 * 1024;

/** Why a secret can't be written into the file. */
export function envSecretError(value: string): string | null {
  if (new TextEncoder().encode(value).length > ENV_SECRET_MAX_BYTES) {
    return `Secret values must be ${ENV_SECRET_MAX_BYTES.toLocaleString()} bytes or less.`;
  }
  return /[\r\n]/.test(value)
    ? 'Secret values cannot contain line breaks. Use a single-line or base64-encoded value.'
    : null;
}
