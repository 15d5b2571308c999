import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { SharedFlights } from '../../../../../base/common/single-flight';
import { type CloudRequest, sendToCloud } from '../../../../../base/node/cloud-request';

/** Whether Vostrel Git is available, and its address. */
export interface ForgeCustodyCapability {
  enabled: boolean;
  /** The base address of all repositories on the host. */
  pushBaseUrl: string | null;
  /** The certificate file of a host on this computer, or null for a host with a publicly trusted certificate. */
  certificate: string | null;
}

export interface ForgeWriteToken {
  token: string;
  /** In milliseconds since 1970. */
  expiresAt: number;
  pushBaseUrl: string;
  certificate: string | null;
}

export type ForgeMintFailure =
  | { kind: 'unavailable'; retryable: true }
  | { kind: 'disabled' | 'provisioning-failed' | 'linked' | 'forbidden' | 'missing' };

export interface Account {
  accessToken: string;
  accountId: string;
}

export interface ForgeCustodyClientOptions {
  apiBaseUrl: string;
  getAuth: () => Account | null;
  /** Saves the host's certificate for git, and returns the path of the file. */
  trustCertificate: (certificate: string | null) => Promise<string | null>;
  now?: () => number;
}

const OFF: ForgeCustodyCapability = { enabled: false, pushBaseUrl: null, certificate: null };
const VALID_MS = 30 * 24 * 60 * 60_000;
const TIMEOUT_MS = 30_000;
const USUAL_WAIT_MS = 2000;
const MIN_LIFETIME_MS = 120_000;

export const isWriteToken = (
  result: ForgeWriteToken | ForgeMintFailure,
): result is ForgeWriteToken => 'token' in result;

/** Checks whether a token stays valid long enough for a push. */
export const isTokenValidForPush = ({ expiresAt }: ForgeWriteToken, now: number): boolean =>
  expiresAt - now >= MIN_LIFETIME_MS;

const UNAVAILABLE: ForgeMintFailure = { kind: 'unavailable', retryable: true };

function parseRefusal(status: number, code: unknown): ForgeMintFailure {
  if (status === 503 && code === 'forge_token_mint_disabled') return { kind: 'disabled' };
  if (status === 503 && code === 'forge_repository_failed') return { kind: 'provisioning-failed' };
  if (status === 400 && code === 'forge_token_project_is_linked') return { kind: 'linked' };
  if (status === 403) return { kind: 'forbidden' };
  return status === 404 ? { kind: 'missing' } : UNAVAILABLE;
}

const readJson = async (response: Response): Promise<Record<string, unknown>> => {
  const body: unknown = await response.json().catch(() => null);
  return isRecord(body) ? body : {};
};

const isReadyForHandoff = (readiness: Record<string, unknown>) =>
  readiness.protocol_version === 3 &&
  ['ready', 'worker_ready', 'managed_forge_handoff', 'strict_actor_placement'].every(
    (name) => readiness[name] === true,
  );

const isSecureAddress = (value: unknown): value is string =>
  hasText(value) && URL.canParse(value) && new URL(value).protocol === 'https:';

/** Asks the cloud service whether Vostrel Git is available, and requests tokens for it. Its methods never throw. */
export class ForgeCustodyClient {
  private known: { capability: ForgeCustodyCapability; readAt: number } | null = null;
  private readonly reads = new SharedFlights<ForgeCustodyCapability>();
  private tokens = new Map<string, ForgeWriteToken>();
  private mints = new SharedFlights<ForgeWriteToken | ForgeMintFailure>();
  private readonly now: () => number;

  constructor(private readonly options: ForgeCustodyClientOptions) {
    this.now = options.now ?? Date.now;
  }

  capability(): ForgeCustodyCapability {
    return this.known && this.isKnown ? this.known.capability : OFF;
  }

  /** Whether the saved status is recent enough to trust: the cloud service last responded less than 30 days ago. */
  get isKnown(): boolean {
    return this.known !== null && this.now() - this.known.readAt <= VALID_MS;
  }

  /**
   * Asks the cloud service again whether Vostrel Git is available. Without a valid response, keeps the last known
   * state.
   */
  async refreshCapability(): Promise<ForgeCustodyCapability> {
    const account = this.options.getAuth();
    const capability = account && (await this.readCapability(account).catch(() => null));
    if (capability) this.known = { capability, readAt: this.now() };
    return this.capability();
  }

  sharedRefresh(): Promise<ForgeCustodyCapability> {
    return this.reads.run('', () => this.refreshCapability());
  }

  async refreshIfStale(): Promise<void> {
    if (!this.isKnown && this.options.getAuth()) await this.sharedRefresh();
  }

  async currentCapability(waitMs = USUAL_WAIT_MS): Promise<ForgeCustodyCapability> {
    const timer = new AbortController();
    const { signal } = timer;
    await Promise.race([
      this.refreshIfStale(),
      wait(waitMs, undefined, { signal }).catch(() => {}),
    ]);
    timer.abort();
    return this.capability();
  }

  /** Returns a token for pushing to this project's repository, and to no other repository. */
  async mintWrite(
    projectId: string,
    forceRefresh = false,
  ): Promise<ForgeWriteToken | ForgeMintFailure> {
    const account = this.options.getAuth();
    if (!account) return UNAVAILABLE;
    const key = `${account.accountId}:${projectId}`;
    // Keeps the current map, because `forgetTokens` may replace it during the request. The token is then stored in the
    // old map, and isn't reused.
    const { tokens } = this;
    const cachedToken = tokens.get(key);
    const isUsable = cachedToken && isTokenValidForPush(cachedToken, this.now());
    if (isUsable && !forceRefresh) return cachedToken;
    tokens.delete(key);
    return this.mints.run(key, async () => {
      const answer = await this.fetchWriteToken(projectId, account).catch(() => UNAVAILABLE);
      if (isWriteToken(answer)) tokens.set(key, answer);
      return answer;
    });
  }

  /** Forgets all tokens, including requested ones that haven't arrived. They are only valid for the current session. */
  forgetTokens(): void {
    this.tokens = new Map();
    this.mints = new SharedFlights();
  }

  private send(path: string, { accessToken }: Account, request: Partial<CloudRequest> = {}) {
    const { apiBaseUrl } = this.options;
    return sendToCloud(apiBaseUrl, path, { ...request, accessToken, timeoutMs: TIMEOUT_MS });
  }

  private async readCapability(account: Account): Promise<ForgeCustodyCapability | null> {
    const [custody, readiness] = await Promise.all([
      this.send('/forge/custody', account),
      this.send('/runtime-handoff/readiness', account).catch(() => null),
    ]);
    if (!custody.ok) return null;
    const answer = await readJson(custody);
    const { enabled, push_base_url, certificate, handoff_required } = answer;
    if (typeof enabled !== 'boolean') return null;
    if (!enabled || !isSecureAddress(push_base_url)) return OFF;
    if (handoff_required !== false) {
      if (!readiness?.ok) return null;
      if (!isReadyForHandoff(await readJson(readiness))) return OFF;
    }
    const file = await this.options.trustCertificate(hasText(certificate) ? certificate : null);
    return { enabled: true, pushBaseUrl: push_base_url, certificate: file };
  }

  private async fetchWriteToken(projectId: string, account: Account) {
    const response = await this.send('/forge/tokens', account, {
      method: 'POST',
      body: { project_id: projectId, scope: 'write' },
    });
    const { token, expires_at, error } = await readJson(response);
    if (!response.ok) return parseRefusal(response.status, isRecord(error) ? error.code : null);
    const expiresAt = Date.parse(String(expires_at));
    if (!hasText(token) || Number.isNaN(expiresAt)) return UNAVAILABLE;
    const known = this.capability();
    const { pushBaseUrl, certificate } = known.pushBaseUrl ? known : await this.sharedRefresh();
    return pushBaseUrl ? { token, expiresAt, pushBaseUrl, certificate } : UNAVAILABLE;
  }
}
