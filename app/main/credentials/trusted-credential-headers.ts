import type { MachineCredentialDetection } from '../../shared/channels/credentials';
import type { LocalProviderCredentialSnapshot } from '../backend/credentials/credential-records';

/**
 * The headers that describe the user's accounts to the cloud service. The main process removes them from the page's
 * requests, because a page could forge them. `buildCredentialHeaders` then creates the correct ones.
 */
const TRUSTED_CREDENTIAL_HEADER_NAMES = new Set([
  'x-vostrel-provider-state',
  'x-vostrel-machine-state',
  'x-vostrel-origin-runtime-id',
  'x-vostrel-routing-machine-state',
  'x-vostrel-validation-use-saved',
]);
const DEPRECATED_PROVIDER_CREDENTIAL_HEADER_PATTERNS = [/^x-vostrel-provider-.*secret/i];

export const LOCAL_MODEL_CHOICE_PATH = '/config/model-routing/local-choice';
const MACHINE_PATHS = [
  '/config/credentials/machine/detect',
  '/config/credentials/machine/recheck',
] as const;

/** Requests to these paths tell the cloud service which keys and sign-ins this computer has. */
const METADATA_PATHS = new Set<string>([
  '/auth/me/preferences',
  '/config/credentials/readiness',
  '/config/credentials/providers',
  ...MACHINE_PATHS,
  LOCAL_MODEL_CHOICE_PATH,
  '/config/model-routing/local-availability',
]);

/** Requests to these paths wait until the sign-ins on this computer have been checked again. */
const CURRENT_STATE_PATHS = new Set<string>([...MACHINE_PATHS, LOCAL_MODEL_CHOICE_PATH]);

export const PROXY_PREFIX = '/qa-api';

type Headers = Record<string, string>;

export const stripTrustedCredentialHeaders = (headers: Headers): Headers =>
  Object.fromEntries(
    Object.entries(headers).filter(
      ([name]) =>
        !TRUSTED_CREDENTIAL_HEADER_NAMES.has(name.toLowerCase()) &&
        !DEPRECATED_PROVIDER_CREDENTIAL_HEADER_PATTERNS.some((pattern) => pattern.test(name)),
    ),
  );

/** Returns the path that the cloud service receives, without the prefix that the development server's proxy adds. */
function getServicePath(address: string, developmentProxyOrigin?: string | null): string | null {
  if (!URL.canParse(address)) return null;
  const { origin, pathname } = new URL(address);
  const isProxied = origin === developmentProxyOrigin && pathname.startsWith(`${PROXY_PREFIX}/`);
  return isProxied ? pathname.slice(PROXY_PREFIX.length) : pathname;
}

export interface CredentialHeaderMode {
  mode: 'metadata' | 'none';
  /**
   * Whether the request waits until the application has checked for sign-ins to Claude Code and Codex on this computer.
   */
  waitsForDetection: boolean;
  /** Whether the cloud service chooses a model while it handles the request. */
  choosesModel: boolean;
}

export function credentialHeaderModeForUrl(
  address: string,
  developmentProxyOrigin?: string | null,
): CredentialHeaderMode {
  const path = getServicePath(address, developmentProxyOrigin) ?? '';
  return {
    mode: METADATA_PATHS.has(path) ? 'metadata' : 'none',
    waitsForDetection: CURRENT_STATE_PATHS.has(path),
    choosesModel: path === LOCAL_MODEL_CHOICE_PATH,
  };
}

const encodeHeader = (value: unknown): string =>
  Buffer.from(JSON.stringify(value)).toString('base64url');

/** Creates the headers that describe the user's keys and sign-ins. They never contain a key. */
export const buildCredentialHeaders = (
  { metadata }: Pick<LocalProviderCredentialSnapshot, 'metadata'>,
  machineState: MachineCredentialDetection | null,
  runtimeId: string | null,
): Headers => ({
  ...(Object.keys(metadata).length > 0 && { 'X-Vostrel-Provider-State': encodeHeader(metadata) }),
  ...(machineState && { 'X-Vostrel-Machine-State': encodeHeader(machineState) }),
  ...(runtimeId && { 'X-Vostrel-Origin-Runtime-Id': runtimeId }),
});
