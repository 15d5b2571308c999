import { withDeadline } from '../../../base/common/deadline';
import {
  DEV_API_BASE_FALLBACK,
  type Environment,
  isDevelopmentRun,
  SETTING,
} from '../../../base/common/setting-names';
import { resolveAccountId } from '../../shared/access-token';
import type { MachineCredentialDetection } from '../../shared/channels/credentials';
import type { HeaderHook, ShellSession, Unsubscribe } from '../../shell';
import type { SessionCredentials } from './session-credentials';
import {
  buildCredentialHeaders,
  credentialHeaderModeForUrl,
  PROXY_PREFIX,
  stripTrustedCredentialHeaders,
} from './trusted-credential-headers';

/** The window starts with these requests: what was known before has to do when news takes longer. */
const PATIENCE_MS = 2000;

export interface TrustedHeaderSources {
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

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** The development server, which passes the interface's requests on to the service. */
export function resolveLocalDevApiProxyOrigin(env: Environment): string | null {
  const address = env[SETTING.developmentServerUrl];
  if (!isDevelopmentRun(env) || !address || !URL.canParse(address)) return null;
  const { protocol, hostname, origin } = new URL(address);
  return protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname) ? origin : null;
}

/**
 * Answers the headers with which a request of the window leaves. Whatever a page says of the user's
 * accounts is taken away; the service hears it from this process, where it depends on it.
 */
export function createTrustedHeaderHook(
  sources: TrustedHeaderSources,
  developmentProxyOrigin: string | null,
): HeaderHook {
  const { sessionCredentials } = sources;
  const currentAccount = () => resolveAccountId(sources.getAccessToken());

  const gather = (accountId: string, isPatient: boolean, isRouting: boolean) => {
    const known = () => sessionCredentials.getSessionCredentialSnapshot(accountId);
    const checked = () => sessionCredentials.getCheckedSnapshot(accountId);
    const saved = () => sources.readMachineDetectionState(accountId);
    const detected = () => sources.currentMachineDetectionState(accountId, isRouting);
    if (isPatient) return Promise.all([checked(), detected()]);
    const late = 'Not known in time.';
    return Promise.all([
      withDeadline(checked, PATIENCE_MS, late).catch(known),
      withDeadline(detected, PATIENCE_MS, late).catch(saved),
    ]);
  };

  return async ({ url, method, headers }) => {
    const stripped = stripTrustedCredentialHeaders(headers);
    const accountId = currentAccount();
    const { mode, isPatient, isRouting } = credentialHeaderModeForUrl(url, developmentProxyOrigin);
    if (mode === 'none' || !accountId || method === 'OPTIONS') return stripped;
    try {
      const [snapshot, machineState] = await gather(accountId, isPatient, isRouting);
      if (currentAccount() !== accountId) return stripped;
      return {
        ...stripped,
        ...buildCredentialHeaders(snapshot, machineState, sources.getRuntimeId()),
      };
    } catch (error) {
      console.warn('[credentials] A request leaves without what is known of the accounts:', error);
      return stripped;
    }
  };
}

export function setupTrustedRuntimeRequestForwarding(
  session: Pick<ShellSession, 'rewriteRequestHeaders'>,
  apiBaseUrl: string,
  env: Environment,
  sources: TrustedHeaderSources,
): Unsubscribe {
  const proxyOrigin = resolveLocalDevApiProxyOrigin(env);
  const apiOrigin = new URL(URL.canParse(apiBaseUrl) ? apiBaseUrl : DEV_API_BASE_FALLBACK).origin;
  return session.rewriteRequestHeaders(
    [`${apiOrigin}/*`, ...(proxyOrigin ? [`${proxyOrigin}${PROXY_PREFIX}/*`] : [])],
    createTrustedHeaderHook(sources, proxyOrigin),
  );
}
