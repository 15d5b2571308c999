import { isIP } from 'node:net';
import { removeIpv6Brackets } from '../../../../base/common/ipv6-brackets';
import type { RuntimeSessionIdentity } from '../runtime-availability';

/** The credentials for the cloud service's NATS server, from which the desktop receives host actions. */
export interface HostActionNatsCredential {
  servers: string[];
  tlsHandshakeFirst?: boolean;
  /** The contents of a NATS credentials file: a signed token and its private key. */
  credentials: string;
  subject: string;
  generation: number;
  runtimeId?: string;
  runtime_id?: string;
  expiresAt?: string;
}

export interface NatsEndpoints {
  endpoints: string[];
  tls?: { handshakeFirst: boolean };
}

export const ALREADY_EXPIRED = 'Host-action NATS credentials have already expired.';

const MAX_SERVERS = 8;
const REFRESH_LEAD_MS = 34_000;
const MIN_REFRESH_DELAY_MS = 1000;
const MAX_REFRESH_DELAY_MS = 2 ** 31 - 1;

const createCredentialError = (what: string) => new Error(`Host-action NATS ${what}`);
const createContentError = (what: string) => createCredentialError(`credentials included ${what}.`);

const isString = (value: unknown): value is string => typeof value === 'string';

/** Throws unless the credentials were issued for this runtime session. */
export function validateCredentialIdentity(
  credential: HostActionNatsCredential,
  { runtimeId, generation }: RuntimeSessionIdentity,
): void {
  const ids = [credential.runtimeId, credential.runtime_id].filter((id) => id !== undefined);
  if (!ids.every(isString) || new Set(ids).size > 1) {
    throw createContentError('an invalid runtime identity');
  }
  if (ids[0] !== runtimeId || credential.generation !== generation) {
    throw createCredentialError('credentials were issued for a stale runtime identity.');
  }
  const { credentials, subject } = credential;
  if (!isString(credentials) || !credentials || !isString(subject) || !subject) {
    throw createContentError('an invalid authorization payload');
  }
}

function normalizeEndpoint(value: unknown): { scheme: string; endpoint: string } {
  const url = isString(value) && URL.canParse(value.trim()) ? new URL(value.trim()) : null;
  const isValid =
    url?.hostname &&
    !(url.username || url.password || url.search || url.hash) &&
    ['', '/'].includes(url.pathname);
  if (!isValid) throw createContentError('an invalid server endpoint');
  const scheme = url.protocol.slice(0, -1);
  return { scheme, endpoint: `${scheme}://${url.host.toLowerCase()}` };
}

/**
 * Validates the server addresses from the credentials, and removes duplicates. Either all or none of the servers must
 * use TLS.
 */
export function normalizeNatsServers(servers: unknown, tlsHandshakeFirst: unknown): NatsEndpoints {
  if (!Array.isArray(servers)) throw createContentError('an invalid server list');
  if (servers.length === 0)
    throw createCredentialError('credentials did not include a server endpoint.');
  if (servers.length > MAX_SERVERS) throw createContentError('too many server endpoints');
  if (tlsHandshakeFirst !== undefined && typeof tlsHandshakeFirst !== 'boolean') {
    throw createContentError('an invalid TLS transport mode');
  }
  const normalizedServers = servers.map(normalizeEndpoint);
  const endpoints = [...new Set(normalizedServers.map(({ endpoint }) => endpoint))];
  const schemes = new Set(normalizedServers.map(({ scheme }) => scheme));
  if ([...schemes].some((scheme) => scheme !== 'nats' && scheme !== 'tls')) {
    throw createContentError('an unsupported server endpoint');
  }
  if (schemes.size > 1)
    throw createCredentialError('servers cannot mix TLS and plaintext endpoints.');
  if (schemes.has('tls')) return { endpoints, tls: { handshakeFirst: tlsHandshakeFirst === true } };
  if (tlsHandshakeFirst)
    throw createCredentialError('TLS-first mode requires TLS server endpoints.');
  return { endpoints };
}

/** Returns when the credentials expire, or null if they don't. Throws if they have already expired. */
export function credentialExpiryTime(expiresAt: unknown, now = Date.now()): number | null {
  if (expiresAt === undefined) return null;
  const time = isString(expiresAt) ? Date.parse(expiresAt) : Number.NaN;
  if (Number.isNaN(time)) throw createContentError('an invalid expiration time');
  if (time <= now) throw new Error(ALREADY_EXPIRED);
  return time;
}

/** Returns how many milliseconds to wait before requesting new credentials; null if they don't expire. */
export function credentialRefreshDelay(expiry: number | null, now = Date.now()): number | null {
  if (expiry === null) return null;
  const remainingMs = Math.max(0, expiry - now);
  const lead = remainingMs >= REFRESH_LEAD_MS + 1000 ? REFRESH_LEAD_MS : remainingMs / 2;
  return Math.min(Math.max(remainingMs - lead, MIN_REFRESH_DELAY_MS), MAX_REFRESH_DELAY_MS);
}

/** Returns the host name that the server's certificate must contain; undefined for an IP address. */
export function getTlsServerName(endpoint: string): string | undefined {
  const host = removeIpv6Brackets(new URL(endpoint).hostname);
  return isIP(host) ? undefined : host;
}
