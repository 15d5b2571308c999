/*
 * Opens temporary public addresses for development servers that run in the cloud, and starts or
 * queries those servers over an HTTP API. `CloudPreviewClient` validates the conversation ID and
 * hands each call to the one `ConversationPreview` it keeps for that conversation. Connecting
 * reads a snapshot, starts the preview if it isn't running, then reuses the stored grant or
 * requests a new one, and probes the public address before returning it. Disconnecting increments
 * `generation`, which makes earlier work give up at its next check, and revokes the stored grant.
 * Snapshots and starts report failures as `success: false`, whereas connecting and disconnecting
 * reject.
 */
import { createFence } from '../../../../../base/common/fence';
import { getRecordOrEmptyObject, isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { getTextOrNull } from '../../../../../base/common/non-empty-text';
import { type CloudRequest, sendToCloud } from '../../../../../base/node/cloud-request';
import type { CloudPreviewSnapshot, PortablePreviewConfig } from '../../contract/runtime-handoff';

interface CloudPreviewClientOptions {
  apiBaseUrl: string;
  getAccessToken: () => Promise<string | null>;
  /** Registers the address as the preview of this conversation. */
  registerPreviewUrl: (conversationId: string, url: string) => void;
}

interface CloudPreviewConnection {
  previewUrl: string;
  expiresAt: string;
  reused: boolean;
}

/** A public address that gives everyone who knows it access to the preview for a limited time. */
interface CloudPreviewGrant {
  previewUrl: string;
  grantId: string;
  expiresAt: string;
  accessToken: string;
}

type Snapshot = Extract<CloudPreviewSnapshot, { success: true }>;

/**
 * Excludes slashes, dots and percent signs, because `send` puts the ID into the request path
 * without escaping it.
 */
const CONVERSATION_ID = /^[\w-]{1,256}$/;
const CONTROL = 'preview/control/v1/preview';
const SNAPSHOT_TIMEOUT_MS = 190_000;
const START_TIMEOUT_MS = 610_000;
const GRANT_TIMEOUT_MS = 30_000;
const SHORT_TIMEOUT_MS = 10_000;
/**
 * A stored grant is reused only if it has more than five minutes left. One that expires in four
 * minutes is replaced, even if its address still works.
 */
const LEAST_LIFE_MS = 300_000;
const DISCONNECTED = 'Cloud preview was disconnected.';
const UNAVAILABLE = 'The public cloud preview is unavailable. Reconnecting automatically.';

/**
 * Redirects count as reachable, since `publicStatus` doesn't follow them. A status such as 404 is
 * neither reachable nor down, so a new grant that gets it fails without another probe.
 */
const isReachable = (status: number) => status >= 200 && status < 400;
const isDown = (status: number) => status === 0 || status >= 500;

/** Returns the error message of a response, regardless of the field that contains it. */
function refusalOf(body: Record<string, unknown>, status: number): string {
  // The error can be plain text or a record with a `message`. Text that is blank after trimming
  // falls through to the HTTP status.
  const error = body.error ?? body.detail;
  const text = isRecord(error) ? error.message : error;
  return getTextOrNull(text)?.trim() || `Cloud preview returned HTTP ${status}`;
}

function assertConversation(conversationId: unknown): asserts conversationId is string {
  if (typeof conversationId !== 'string' || !CONVERSATION_ID.test(conversationId)) {
    throw new Error('Cloud preview conversation is invalid.');
  }
}

/** Returns the address of the application's start page at the preview's public origin. */
function applicationUrl(publicUrl: string, { state, config }: Snapshot): string {
  const expected = state?.expectedUrl ?? config?.expectedUrl;
  if (!expected || !URL.canParse(expected)) return publicUrl;
  // Only the origin of the public address survives. If the expected URL ends in `/app?tab=1`, so
  // does the result, whatever path or query `publicUrl` had.
  const url = new URL(publicUrl);
  const { pathname, search, hash } = new URL(expected);
  return Object.assign(url, { pathname, search, hash }).href;
}

/** Returns the status code of a public address, or 0 if it can't be reached. */
const publicStatus = (url: string): Promise<number> =>
  fetch(url, {
    redirect: 'manual',
    headers: { 'Cache-Control': 'no-cache', 'X-Daytona-Skip-Preview-Warning': 'true' },
    signal: AbortSignal.timeout(SHORT_TIMEOUT_MS),
  }).then(
    async (response) => {
      // Only the status matters, so the body is cancelled to avoid downloading the page.
      await response.body?.cancel();
      return response.status;
    },
    () => 0,
  );

/**
 * The preview of one conversation. If it is closed while its address is still being requested, the address is revoked
 * as soon as it arrives.
 */
class ConversationPreview {
  /**
   * Changes only in `disconnect`. Asynchronous work remembers the value it began with and compares
   * it after waiting, so a result from before a disconnect isn't kept.
   */
  private generation = 0;
  /**
   * The grant last returned by `connect`. It is stored only after its address has answered, and
   * whoever clears this field also revokes the grant.
   */
  private grant: CloudPreviewGrant | null = null;
  private connecting: Promise<CloudPreviewConnection> | null = null;
  /**
   * `body` shows whether a second request asks for the same configuration, and `generation`
   * whether the start predates a disconnect. Such an outdated start is neither joined nor waited
   * for.
   */
  private starting: {
    body: string;
    generation: number;
    answer: Promise<CloudPreviewSnapshot>;
  } | null = null;

  constructor(
    private readonly options: CloudPreviewClientOptions,
    private readonly id: string,
  ) {}

  snapshot = (): Promise<CloudPreviewSnapshot> =>
    this.control(CONTROL, { timeoutMs: SNAPSHOT_TIMEOUT_MS });

  /** Starts the preview. If it is already starting, and `config` is the same or null, waits for that start instead. */
  start(config: PortablePreviewConfig | null): Promise<CloudPreviewSnapshot> {
    const body = JSON.stringify({ config });
    const before = this.starting?.generation === this.generation ? this.starting : null;
    if (before && (!config || before.body === body)) return before.answer;
    const isCurrent = createFence(() => this.generation);
    const disconnected = { success: false as const, error: DISCONNECTED };
    const run = async (): Promise<CloudPreviewSnapshot> => {
      // A start with a different configuration waits for the previous one, so the two requests
      // don't overlap. The earlier answer is ignored, even if it reports a failure.
      await before?.answer;
      if (!isCurrent()) return disconnected;
      const answer = await this.control(`${CONTROL}/start`, {
        method: 'POST',
        body: { config },
        timeoutMs: START_TIMEOUT_MS,
      });
      return isCurrent() ? answer : disconnected;
    };
    const starting = { body, generation: this.generation, answer: run() };
    this.starting = starting;
    void starting.answer.then(() => {
      // A later start may have taken over the field by now, and clearing that one would stop other
      // callers from joining it.
      if (this.starting === starting) this.starting = null;
    });
    return starting.answer;
  }

  connect(): Promise<CloudPreviewConnection> {
    // Simultaneous callers share one attempt, so they don't each request a grant.
    if (this.connecting) return this.connecting;
    const isCurrent = createFence(() => this.generation);
    const run = async () => {
      const start = performance.now();
      try {
        return await this.acquire(isCurrent);
      } catch (error) {
        // A failed attempt also gives up the previously stored grant. After a disconnect this must
        // not happen, because the field may already hold the grant of a newer connection.
        if (isCurrent()) this.dropGrant();
        throw error;
      } finally {
        this.logTime('connect', start);
        // `connecting` is declared below, but the `await` above guarantees that it has been
        // assigned before this runs.
        if (this.connecting === connecting) this.connecting = null;
      }
    };
    const connecting: Promise<CloudPreviewConnection> = run();
    this.connecting = connecting;
    return connecting;
  }

  async disconnect(): Promise<void> {
    // The state is reset before the revocation is awaited, so a `connect` called in the meantime
    // starts afresh and its results aren't overwritten here.
    const { grant } = this;
    this.generation += 1;
    this.connecting = null;
    this.grant = null;
    if (grant) await this.revoke(grant);
  }

  private logTime(stage: string, start: number): void {
    const durationMs = Math.round(performance.now() - start);
    console.info('[cloud-preview-timing]', { conversationId: this.id, stage, durationMs });
  }

  private send = (route: string, request: CloudRequest): Promise<Response> =>
    sendToCloud(this.options.apiBaseUrl, `/runtime-handoff/${this.id}/${route}`, request);

  /**
   * A missing token, a network failure or an unreadable body becomes an answer with `success:
   * false` instead of a rejection. `start` relies on this, as it chains on the answer without
   * handling rejections.
   */
  private async control(route: string, request: CloudRequest): Promise<CloudPreviewSnapshot> {
    const start = performance.now();
    try {
      const accessToken = await this.options.getAccessToken();
      if (!accessToken) {
        throw new Error('Sign in to Vostrel to control this cloud preview.');
      }
      const response = await this.send(route, { ...request, accessToken });
      const body: unknown = await response.json();
      if (!isRecord(body)) throw new Error(`Cloud preview returned HTTP ${response.status}`);
      // Both the HTTP status and the body must report success. A 200 response with `success:
      // false` is treated as a refusal.
      if (response.ok && body.success === true) return body as unknown as Snapshot;
      return { success: false, error: refusalOf(body, response.status) };
    } catch (error) {
      return { success: false, error: getErrorMessage(error) };
    } finally {
      this.logTime(route, start);
    }
  }

  private async ensureRunning(): Promise<Snapshot> {
    // Passing null joins a start that is already in progress, whatever its configuration.
    const answer = await this.start(null);
    if (answer.success && answer.state?.phase === 'running') return answer;
    const reason = answer.success ? answer.state?.lastError : answer.error;
    throw new Error(reason || 'The cloud preview did not become ready.');
  }

  private async acquire(isCurrent: () => boolean): Promise<CloudPreviewConnection> {
    const assertConnected = () => {
      if (!isCurrent()) throw new Error(DISCONNECTED);
    };
    const accessToken = await this.options.getAccessToken();
    if (!accessToken) throw new Error('Sign in to Vostrel to open this cloud preview.');
    const firstSnapshot = await this.snapshot();
    if (!firstSnapshot.success)
      throw new Error(firstSnapshot.error || 'Cloud preview is unavailable.');
    // True once `ensureRunning` has confirmed the preview during this attempt, which prevents a
    // second start further down. A snapshot that merely says "running" doesn't count, since the
    // public address may still be down.
    let isVerified = firstSnapshot.state?.phase !== 'running';
    let snapshot = isVerified ? await this.ensureRunning() : firstSnapshot;

    const currentGrant = this.grant;
    if (currentGrant) {
      const previewUrl = applicationUrl(currentGrant.previewUrl, snapshot);
      // A grant requested with a different access token isn't probed. Its status of 0 leads to a
      // new grant below.
      const status = currentGrant.accessToken === accessToken ? await publicStatus(previewUrl) : 0;
      const isLasting = Date.parse(currentGrant.expiresAt) - Date.now() > LEAST_LIFE_MS;
      if (isReachable(status) && isLasting) {
        // No revocation is needed here, because `disconnect` has already taken care of the stored
        // grant.
        assertConnected();
        return { previewUrl, expiresAt: currentGrant.expiresAt, reused: true };
      }
      // With 401 or 403 the address answers but denies access, so a new grant is enough. Other
      // failures, such as 0, 404 or 502, may mean that the server has stopped, so it is started
      // first.
      if (!isReachable(status) && status !== 401 && status !== 403) {
        snapshot = await this.ensureRunning();
        isVerified = true;
      }
    }

    const grant = await this.requestGrant(accessToken);
    // `disconnect` can't revoke this grant, because it isn't stored in the field yet. The attempt
    // therefore has to revoke it itself.
    const giveBackIfLeft = async () => {
      if (isCurrent()) return;
      await this.revoke(grant);
      throw new Error(DISCONNECTED);
    };
    await giveBackIfLeft();
    let previewUrl = applicationUrl(grant.previewUrl, snapshot);
    try {
      this.options.registerPreviewUrl(this.id, grant.previewUrl);
      let status = await publicStatus(previewUrl);
      // A first failure may be temporary, so the address is probed again. After 502 twice, a
      // preview that isn't verified yet is started and probed a third time, while 502 followed by
      // 200 is accepted.
      if (isDown(status) && isCurrent()) status = await publicStatus(previewUrl);
      if (isDown(status) && !isVerified && isCurrent()) {
        snapshot = await this.ensureRunning();
        assertConnected();
        // The start may return a different expected URL, so the address is built again.
        previewUrl = applicationUrl(grant.previewUrl, snapshot);
        status = await publicStatus(previewUrl);
      }
      if (!isReachable(status)) throw new Error(UNAVAILABLE);
    } catch (error) {
      // A failed revocation is ignored so that the caller gets the error that ended the attempt.
      await this.revoke(grant).catch(() => {});
      throw error;
    }
    await giveBackIfLeft();
    // The old grant is revoked only now that the new address has proved reachable.
    this.dropGrant();
    this.grant = grant;
    return { previewUrl, expiresAt: grant.expiresAt, reused: false };
  }

  private async requestGrant(accessToken: string): Promise<CloudPreviewGrant> {
    const response = await this.send('preview/url', {
      method: 'POST',
      accessToken,
      timeoutMs: GRANT_TIMEOUT_MS,
    });
    if (!response.ok) throw new Error(`Cloud preview access returned HTTP ${response.status}.`);
    const body: unknown = await response.json().catch(() => null);
    const { previewUrl, grantId, expiresAt } = getRecordOrEmptyObject(body);
    // The date must be parsable because `acquire` later calculates the remaining lifetime from it.
    const isGrant =
      typeof previewUrl === 'string' &&
      typeof grantId === 'string' &&
      typeof expiresAt === 'string' &&
      URL.canParse(previewUrl) &&
      !Number.isNaN(Date.parse(expiresAt));
    if (!isGrant) throw new Error('Cloud preview returned invalid access details.');
    return { previewUrl, grantId, expiresAt, accessToken };
  }

  private async revoke({ grantId, accessToken }: CloudPreviewGrant): Promise<void> {
    // Prefers the current token. After signing out there may be none, so the token that the grant
    // was requested with is the fallback.
    const present = await this.options.getAccessToken().catch(() => null);
    const response = await this.send(`preview/url/${encodeURIComponent(grantId)}`, {
      method: 'DELETE',
      accessToken: present ?? accessToken,
      timeoutMs: SHORT_TIMEOUT_MS,
    });
    if (!response.ok) {
      throw new Error(`Cloud preview revocation returned HTTP ${response.status}.`);
    }
  }

  private dropGrant(): void {
    const { grant } = this;
    this.grant = null;
    // Not awaited, so a slow or failed revocation neither delays nor fails `connect`.
    if (grant) void this.revoke(grant).catch(() => {});
  }
}

/** Connects to the development servers of chats in the cloud, through public addresses that are revoked after use. */
export class CloudPreviewClient {
  /**
   * Entries stay after a disconnect, so a later connection continues with the same `generation`
   * counter.
   */
  private readonly previews = new Map<string, ConversationPreview>();

  constructor(private readonly options: CloudPreviewClientOptions) {
    const { protocol } = new URL(options.apiBaseUrl);
    if (protocol !== 'https:' && protocol !== 'http:') throw new Error('Invalid preview API URL.');
  }

  /**
   * These methods are `async` so that an invalid ID leads to a rejected promise instead of a
   * synchronous exception.
   */
  connect = async (conversationId: string) => this.previewOf(conversationId).connect();
  disconnect = async (conversationId: string) => this.previewOf(conversationId).disconnect();
  snapshot = async (conversationId: string) => this.previewOf(conversationId).snapshot();
  startPreview = async (conversationId: string, config: PortablePreviewConfig | null) =>
    this.previewOf(conversationId).start(config);

  dispose = async (): Promise<void> => {
    // One failed revocation must not keep the other previews from being disconnected.
    await Promise.allSettled([...this.previews.values()].map((preview) => preview.disconnect()));
  };

  private previewOf(conversationId: string): ConversationPreview {
    assertConversation(conversationId);
    const known = this.previews.get(conversationId);
    if (known) return known;
    const preview = new ConversationPreview(this.options, conversationId);
    this.previews.set(conversationId, preview);
    return preview;
  }
}
