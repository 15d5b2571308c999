import type { MachineCredentialDetection } from '../../shared/channels/credentials';
import type { LocalProviderCredentialSnapshot } from '../backend/credentials/credential-records';

/** Only the main process may say these things of the user's accounts, and it never sends the last three. */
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

/** What the service answers here depends on what this computer knows. */
const METADATA_PATHS = new Set<string>([
  '/auth/me/preferences',
  '/config/credentials/readiness',
  '/config/credentials/providers',
  ...MACHINE_PATHS,
  LOCAL_MODEL_CHOICE_PATH,
  '/config/model-routing/local-availability',
]);

/** Answers here are about the computer itself: what was found before will not do. */
const PATIENT_PATHS = new Set<string>([...MACHINE_PATHS, LOCAL_MODEL_CHOICE_PATH]);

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

/** The service's own path of a request, also of one that the development server passes on. */
function servicePath(address: string, developmentProxyOrigin?: string | null): string | null {
  if (!URL.canParse(address)) return null;
  const { origin, pathname } = new URL(address);
  const isProxied = origin === developmentProxyOrigin && pathname.startsWith(`${PROXY_PREFIX}/`);
  return isProxied ? pathname.slice(PROXY_PREFIX.length) : pathname;
}

export interface CredentialHeaderMode {
  mode: 'metadata' | 'none';
  /** The request waits until the computer has been looked at. */
  isPatient: boolean;
  /** It chooses a model. */
  isRouting: boolean;
}

export function credentialHeaderModeForUrl(
  address: string,
  developmentProxyOrigin?: string | null,
): CredentialHeaderMode {
  const path = servicePath(address, developmentProxyOrigin) ?? '';
  return {
    mode: METADATA_PATHS.has(path) ? 'metadata' : 'none',
    isPatient: PATIENT_PATHS.has(path),
    isRouting: path === LOCAL_MODEL_CHOICE_PATH,
  };
}

const encodeHeader = (value: unknown): string =>
  Buffer.from(JSON.stringify(value)).toString('base64url');

/** Says what is known of keys and sign-ins, never a key. */
export const buildCredentialHeaders = (
  { metadata }: Pick<LocalProviderCredentialSnapshot, 'metadata'>,
  machineState: MachineCredentialDetection | null,
  runtimeId: string | null,
): Headers => ({
  ...(Object.keys(metadata).length > 0 && { 'X-Vostrel-Provider-State': encodeHeader(metadata) }),
  ...(machineState && { 'X-Vostrel-Machine-State': encodeHeader(machineState) }),
  ...(runtimeId && { 'X-Vostrel-Origin-Runtime-Id': runtimeId }),
});
