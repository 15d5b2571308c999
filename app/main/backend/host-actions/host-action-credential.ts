import { isIP } from 'node:net';
import { withoutBrackets } from '../../../../base/common/without-brackets';
import type { RuntimeSessionIdentity } from '../runtime-availability';

/** What the cloud service gives a desktop so that operations can reach it. */
export interface HostActionNatsCredential {
  servers: string[];
  tlsHandshakeFirst?: boolean;
  /** The content of a credentials file: a signed name and its key. */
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

const MOST_SERVERS = 8;
const REFRESH_LEAD_MS = 34_000;
const SHORTEST_REFRESH_MS = 1000;
const LONGEST_REFRESH_MS = 2 ** 31 - 1;

const invalid = (what: string) => new Error(`Host-action NATS ${what}`);
const included = (what: string) => invalid(`credentials included ${what}.`);

const isText = (value: unknown): value is string => typeof value === 'string';

/** Fails unless the credential was made for this session. */
export function validateCredentialIdentity(
  credential: HostActionNatsCredential,
  { runtimeId, generation }: RuntimeSessionIdentity,
): void {
  const ids = [credential.runtimeId, credential.runtime_id].filter((id) => id !== undefined);
  if (!ids.every(isText) || new Set(ids).size > 1) {
    throw included('an invalid runtime identity');
  }
  if (ids[0] !== runtimeId || credential.generation !== generation) {
    throw invalid('credentials were issued for a stale runtime identity.');
  }
  const { credentials, subject } = credential;
  if (!isText(credentials) || !credentials || !isText(subject) || !subject) {
    throw included('an invalid authorization payload');
  }
}

function normalizeEndpoint(value: unknown): { scheme: string; endpoint: string } {
  const url = isText(value) && URL.canParse(value.trim()) ? new URL(value.trim()) : null;
  const isPlain =
    url?.hostname &&
    !(url.username || url.password || url.search || url.hash) &&
    ['', '/'].includes(url.pathname);
  if (!isPlain) throw included('an invalid server endpoint');
  const scheme = url.protocol.slice(0, -1);
  return { scheme, endpoint: `${scheme}://${url.host.toLowerCase()}` };
}

export function normalizeNatsServers(servers: unknown, tlsHandshakeFirst: unknown): NatsEndpoints {
  if (!Array.isArray(servers)) throw included('an invalid server list');
  if (servers.length === 0) throw invalid('credentials did not include a server endpoint.');
  if (servers.length > MOST_SERVERS) throw included('too many server endpoints');
  if (tlsHandshakeFirst !== undefined && typeof tlsHandshakeFirst !== 'boolean') {
    throw included('an invalid TLS transport mode');
  }
  const found = servers.map(normalizeEndpoint);
  const endpoints = [...new Set(found.map(({ endpoint }) => endpoint))];
  const schemes = new Set(found.map(({ scheme }) => scheme));
  if ([...schemes].some((scheme) => scheme !== 'nats' && scheme !== 'tls')) {
    throw included('an unsupported server endpoint');
  }
  if (schemes.size > 1) throw invalid('servers cannot mix TLS and plaintext endpoints.');
  if (schemes.has('tls')) return { endpoints, tls: { handshakeFirst: tlsHandshakeFirst === true } };
  if (tlsHandshakeFirst) throw invalid('TLS-first mode requires TLS server endpoints.');
  return { endpoints };
}

/** Null for a credential that does not expire. */
export function credentialExpiryTime(expiresAt: unknown, now = Date.now()): number | null {
  if (expiresAt === undefined) return null;
  const time = isText(expiresAt) ? Date.parse(expiresAt) : Number.NaN;
  if (Number.isNaN(time)) throw included('an invalid expiration time');
  if (time <= now) throw new Error(ALREADY_EXPIRED);
  return time;
}

/** How long to wait until new credentials are needed. */
export function credentialRefreshDelay(expiry: number | null, now = Date.now()): number | null {
  if (expiry === null) return null;
  const left = Math.max(0, expiry - now);
  const lead = left >= REFRESH_LEAD_MS + 1000 ? REFRESH_LEAD_MS : left / 2;
  return Math.min(Math.max(left - lead, SHORTEST_REFRESH_MS), LONGEST_REFRESH_MS);
}

/** The name that the endpoint's certificate must bear; none for a bare address. */
export function serverNameOf(endpoint: string): string | undefined {
  const host = withoutBrackets(new URL(endpoint).hostname);
  return isIP(host) ? undefined : host;
}
