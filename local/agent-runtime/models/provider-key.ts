import type { ValidateProviderCredentialResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { getModelApiUrl, isProviderName, PROVIDERS } from './providers';

interface KeyCheck {
  label: string;
  url: string;
  headers: Record<string, string>;
}

/** Returns the request that checks an API key, or null if the provider isn't supported. */
function createKeyCheck(provider: string, key: string): KeyCheck | null {
  if (provider === 'google') {
    const url =
      process.env.VOSTREL_GOOGLE_MODELS_URL || 'https://generativelanguage.googleapis.com/v1beta';
    return { label: 'Google', url: `${url}/models`, headers: { 'x-goog-api-key': key } };
  }
  if (!isProviderName(provider)) return null;
  const { label } = PROVIDERS[provider];
  const base = getModelApiUrl(provider);
  if (provider === 'anthropic') {
    const headers = { 'x-api-key': key, 'anthropic-version': '2023-06-01' };
    return { label, url: `${base}/models`, headers };
  }
  const path = provider === 'openrouter' ? '/key' : '/models';
  return { label, url: base + path, headers: { Authorization: `Bearer ${key}` } };
}

/** Shortens a key so that it can be displayed. */
function shortenKey(key: string): string {
  return key.length < 12 ? '••••' : `${key.slice(0, 3)}…${key.slice(-4)}`;
}

/** Checks an API key with a request that is free but requires a valid key. */
export async function validateProviderKey(
  provider: string,
  apiKey: string,
): Promise<ValidateProviderCredentialResponse> {
  const key = apiKey.trim();
  const answer = (status: string, message: string): ValidateProviderCredentialResponse => ({
    provider,
    status,
    isValid: status === 'valid',
    message,
    redactedLabel: key ? shortenKey(key) : '',
    checkedAt: new Date().toISOString(),
  });
  if (!key) return answer('invalid', 'Enter an API key.');
  // An HTTP header can contain only these characters.
  if (!/^[\x21-\x7e]+$/.test(key)) return answer('invalid', 'This is not an API key.');
  const check = createKeyCheck(provider, key);
  if (!check) return answer('unverified', 'This provider is not supported.');
  try {
    const response = await fetch(check.url, {
      headers: check.headers,
      redirect: 'error',
      signal: AbortSignal.timeout(8_000),
    });
    await response.body?.cancel();
    if (response.ok) return answer('valid', `${check.label} accepted the key.`);
    // Google responds with 400 to a key that it doesn't know.
    if ([400, 401, 403].includes(response.status)) {
      return answer('invalid', `${check.label} did not accept the key.`);
    }
    return answer('unverified', `${check.label} could not check the key now. Try again later.`);
  } catch {
    return answer('unverified', `${check.label} could not be reached. Try again later.`);
  }
}
