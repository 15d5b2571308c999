import { getErrorMessage } from '../../../base/common/message-of';
import { sendToCloud } from '../../../base/node/cloud-request';
import { signWithLocalCloudKey } from '../../../base/node/sign-as-owner';
import type { AuthErrorProvider } from '../../shared/auth-error';
import { redactUrl } from '../release-configuration';
import { throwServiceUnavailable } from '../session/service-unavailable';
import { pkceChallenge } from './pkce';

const REQUEST_TIMEOUT_MS = 15_000;
const SIGN_IN_CONTRACT = 2;
const LINK_CONTRACT = 3;

/**
 * The secrets of one sign-in. Each attempt creates its own object, so comparing the objects shows whether an attempt is
 * outdated.
 */
export interface LoginAttempt {
  clientSessionId: string;
  ticketCodeVerifier: string;
}

export interface AuthorizationRequest {
  provider: AuthErrorProvider;
  attempt: LoginAttempt;
  /** The address to which the browser returns with the result of the sign-in. */
  callbackUrl: string;
  /** The access token of the account to which a login method is added, or null for a normal sign-in. */
  accessToken: string | null;
}

export interface AuthorizationTarget {
  apiBaseUrl: string;
  isPackaged: boolean;
  /** The file with the key that identifies the user to the local cloud service. Undefined for any other service. */
  keyFile?: string;
  fetchImpl?: typeof fetch;
}

/** Requests the address of the sign-in page from the cloud service. */
async function fetchAuthorizationUrl(
  { apiBaseUrl, keyFile, fetchImpl }: AuthorizationTarget,
  path: string,
  { provider, attempt, callbackUrl, accessToken }: AuthorizationRequest,
): Promise<string> {
  const body = {
    provider,
    client_kind: 'electron',
    auth_error_contract_version: accessToken ? LINK_CONTRACT : SIGN_IN_CONTRACT,
    client_session_id: attempt.clientSessionId,
    ticket_code_challenge: pkceChallenge(attempt.ticketCodeVerifier),
    electron_callback_url: callbackUrl,
  };
  // The local cloud service only accepts sign-ins from the user who runs it. The signature proves that this process can
  // read that user's key file.
  const headers = keyFile && {
    'X-Vostrel-Owner': await signWithLocalCloudKey(keyFile, body.ticket_code_challenge),
  };
  const response = await sendToCloud(
    apiBaseUrl,
    path,
    {
      method: 'POST',
      body,
      accessToken,
      ...(headers && { headers }),
      timeoutMs: REQUEST_TIMEOUT_MS,
    },
    fetchImpl,
  ).catch(throwServiceUnavailable);
  if (!response.ok) {
    console.error('[auth] begin-login failed', {
      apiBase: redactUrl(apiBaseUrl),
      status: response.status,
    });
    throw new Error(`${path} failed: ${response.status} ${await response.text()}`);
  }
  const answer = (await response.json()) as { authorization_url: string };
  return answer.authorization_url;
}

/** Registers a sign-in with the cloud service. Returns the address of the page to open in the browser. */
export async function requestAuthorizationUrl(
  cloudService: AuthorizationTarget,
  request: AuthorizationRequest,
): Promise<string> {
  const { provider, accessToken } = request;
  const path = accessToken ? '/auth/oauth/link/start' : '/auth/oauth/start';
  const apiBase = redactUrl(cloudService.apiBaseUrl);
  console.info('[auth] begin-login backend target', {
    isPackaged: cloudService.isPackaged,
    provider,
    apiBase,
    requestUrl: redactUrl(cloudService.apiBaseUrl + path),
  });
  try {
    const address = await fetchAuthorizationUrl(cloudService, path, request);
    const host = URL.canParse(address) ? new URL(address).host : null;
    console.info('[auth] begin-login success', { provider, apiBase, host });
    return address;
  } catch (error) {
    console.error('[auth] begin-login error', { apiBase, error: getErrorMessage(error) });
    throw error;
  }
}
