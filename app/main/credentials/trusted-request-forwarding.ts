/*
 * Replaces the account headers on the window's requests with ones that the main process builds
 * itself. Setup derives URL patterns from the API address and the environment, and the hook then
 * runs for requests that match them. It strips the incoming credential headers first, picks a mode
 * from the URL, collects two results for the signed-in account in parallel, and merges the new
 * headers over the stripped ones. If no headers are due, or collecting them fails, the request
 * continues with the stripped headers alone.
 */
import { withDeadline } from '../../../base/common/deadline';
import {
  DEV_API_BASE_FALLBACK,
  type Environment,
  isDevelopmentRun,
  SETTING,
} from '../../../base/common/setting-names';
import { resolveAccountId } from '../../shared/access-token';
import type { MachineCredentialDetection } from '../../shared/channels/credentials';
import type { RequestHeaderHook, ShellSession, Unsubscribe } from '../../shell';
import type { SessionCredentials } from './session-credentials';
import {
  buildCredentialHeaders,
  credentialHeaderModeForUrl,
  PROXY_PREFIX,
  stripTrustedCredentialHeaders,
} from './trusted-credential-headers';

/**
 * The time limit for checking whether Claude Code and Codex are signed in, and whether the OpenRouter key has credits.
 * After that, the last known results are used.
 */
const DETECTION_TIMEOUT_MS = 2000;

export interface CredentialHeaderSources {
  getAccessToken: () => string | null;
  getRuntimeId: () => string | null;
  sessionCredentials: Pick<
    SessionCredentials,
    'getSessionCredentialSnapshot' | 'getCheckedSnapshot'
  >;
  currentMachineDetectionState: (
    accountId: string,
    isRouting: boolean,
  ) => Promise<MachineCredentialDetection | null>;
  readMachineDetectionState: (accountId: string) => Promise<MachineCredentialDetection | null>;
}

/**
 * `URL.hostname` keeps the square brackets around an IPv6 address, so the last entry needs them to
 * match.
 */
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/**
 * Returns the origin of the development server, which forwards the window's requests to the cloud service; null
 * outside of development.
 */
export function resolveLocalDevApiProxyOrigin(env: Environment): string | null {
  const address = env[SETTING.developmentServerUrl];
  if (!isDevelopmentRun(env) || !address || !URL.canParse(address)) return null;
  const { protocol, hostname, origin } = new URL(address);
  return protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname) ? origin : null;
}

/**
 * Creates a function that changes the headers of the window's requests. It removes all headers about the user's
 * accounts, which a page could have forged, and adds the correct ones if the cloud service needs them.
 */
export function createAccountHeaderHook(
  credentialSources: CredentialHeaderSources,
  developmentProxyOrigin: string | null,
): RequestHeaderHook {
  const { sessionCredentials } = credentialSources;
  // Reads the token anew at each call, so that the hook can compare the account before and after
  // waiting.
  const currentAccount = () => resolveAccountId(credentialSources.getAccessToken());

  const collectCredentialState = (accountId: string, isPatient: boolean, isRouting: boolean) => {
    const getLastSnapshot = () => sessionCredentials.getSessionCredentialSnapshot(accountId);
    const checked = () => sessionCredentials.getCheckedSnapshot(accountId);
    const saved = () => credentialSources.readMachineDetectionState(accountId);
    const detected = () => credentialSources.currentMachineDetectionState(accountId, isRouting);
    // No time limit applies here, and there is no fallback: if either check fails, the hook sends
    // the stripped headers.
    if (isPatient) return Promise.all([checked(), detected()]);
    const timeoutMessage =
      'Checking the user’s accounts took too long. Using the last known results.';
    // Each check has its own limit and fallback, so a slow one doesn't discard the other's result.
    // A check that fails before the 2 seconds are over uses its fallback too.
    return Promise.all([
      withDeadline(checked, DETECTION_TIMEOUT_MS, timeoutMessage).catch(getLastSnapshot),
      withDeadline(detected, DETECTION_TIMEOUT_MS, timeoutMessage).catch(saved),
    ]);
  };

  return async ({ url, method, headers }) => {
    const stripped = stripTrustedCredentialHeaders(headers);
    const accountId = currentAccount();
    const {
      mode,
      waitsForDetection: isPatient,
      choosesModel: isRouting,
    } = credentialHeaderModeForUrl(url, developmentProxyOrigin);
    if (mode === 'none' || !accountId || method === 'OPTIONS') return stripped;
    try {
      const [snapshot, machineState] = await collectCredentialState(
        accountId,
        isPatient,
        isRouting,
      );
      // The user may have signed out or changed accounts during the wait. Without this comparison,
      // the request would carry the former account's headers.
      if (currentAccount() !== accountId) return stripped;
      return {
        ...stripped,
        ...buildCredentialHeaders(snapshot, machineState, credentialSources.getRuntimeId()),
      };
    } catch (error) {
      console.warn(
        '[credentials] Sending a request without information about the credentials:',
        error,
      );
      return stripped;
    }
  };
}

export function setupTrustedRuntimeRequestForwarding(
  session: Pick<ShellSession, 'rewriteRequestHeaders'>,
  apiBaseUrl: string,
  env: Environment,
  sources: CredentialHeaderSources,
): Unsubscribe {
  const proxyOrigin = resolveLocalDevApiProxyOrigin(env);
  // Only scheme, host and port are kept, so an API address that ends in `/v1` still yields a
  // pattern for all paths of that host.
  const apiOrigin = new URL(URL.canParse(apiBaseUrl) ? apiBaseUrl : DEV_API_BASE_FALLBACK).origin;
  // The pattern for the development server covers only paths below `PROXY_PREFIX`.
  return session.rewriteRequestHeaders(
    [`${apiOrigin}/*`, ...(proxyOrigin ? [`${proxyOrigin}${PROXY_PREFIX}/*`] : [])],
    createAccountHeaderHook(sources, proxyOrigin),
  );
}
