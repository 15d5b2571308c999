import type { SidecarClient } from 'vostrel-sidecar-runtime/services/sidecar-client';
import {
  createSidecarReadinessError,
  SIDECAR_AUTH_REQUIRED_CODE,
} from 'vostrel-sidecar-runtime/services/sidecar-readiness';
import { createFence } from '../../../../base/common/fence';
import { getErrorMessage } from '../../../../base/common/message-of';
import { getTextOrNull } from '../../../../base/common/non-empty-text';
import { RetrySchedule } from '../../../../base/node/retry-schedule';
import { decodeJwtExpiryMs } from '../../../shared/access-token';
import {
  createEmptyProviderCredentials,
  type LocalProviderCredentialSnapshot,
  type MachineCredentialState,
} from './credential-records';

export interface CloudCredentialSnapshot {
  accessToken: string | null;
  accountId: string | null;
  /** Increases with each new access token. Comparing it shows whether a rejected token has already been replaced. */
  generation: number;
}

export interface RefreshOutcome {
  status: 'ok' | 'transient' | 'reauth_required' | 'no_session';
  accessToken: string | null;
  reason: string | null;
  generation: number;
}

export interface CloudCredentials {
  credentialProvider: () => CloudCredentialSnapshot;
  refreshAccessToken: (options: { force: boolean }) => Promise<RefreshOutcome>;
}

export interface RuntimeConfiguration {
  apiBaseUrl: string;
  originRuntimeId: string;
  additionalTools: Record<string, unknown>[];
}

type DeliveryClient = Pick<
  SidecarClient,
  'isReady' | 'configureRuntime' | 'updateRuntimeCredentials'
>;

export interface SynchronizerOptions {
  cloud: CloudCredentials;
  getSidecarClient: () => DeliveryClient | null;
  getFallbackAccountId: () => string | null;
  hasSession: () => boolean;
  isShuttingDown: () => boolean;
  emptyMachineState: () => MachineCredentialState;
  detectMachineCredentials?: (force: boolean) => Promise<MachineCredentialState>;
  getLocalProviderCredentialSnapshot?: () => Promise<LocalProviderCredentialSnapshot>;
  resolveCodingCredentials: (force: boolean) => Promise<unknown>;
  onRetryError: (error: unknown) => void;
  now?: () => number;
}

export type TokenResolution =
  | { status: 'ok'; accessToken: string; accountId: string; generation: number }
  | { status: 'refresh_failed'; message: string }
  | { status: 'no_credentials' };

type ValidToken = Extract<TokenResolution, { status: 'ok' }>;

interface CredentialPayload {
  token: ValidToken;
  providerSnapshot: LocalProviderCredentialSnapshot;
  machineState: MachineCredentialState;
}

const SIDECAR_TOKEN_REFRESH_FAILED_MESSAGE =
  'Sidecar backend credential refresh did not return a fresh access token. Retry shortly.';

const isKnownExpired = (token: string, now: number): boolean => {
  const expiry = decodeJwtExpiryMs(token);
  return expiry !== null && expiry <= now;
};

export const isRetryable = (error: unknown): boolean =>
  (error as { retryable?: unknown } | null)?.retryable !== false;

/**
 * Converts credentials to text, to find out whether they have changed since the last delivery. Ignores the times at
 * which they were checked.
 */
function serializePayload({ token, providerSnapshot, machineState }: CredentialPayload): string {
  const sorted = (_key: string, value: unknown) => {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
    const entries = Object.entries(value).filter(([name]) => name !== 'checked_at');
    return Object.fromEntries(entries.sort(([a], [b]) => (a < b ? -1 : 1)));
  };
  return JSON.stringify({ token, providerSnapshot, machineState }, sorted);
}

function getApiKeys({ credentials }: LocalProviderCredentialSnapshot): Record<string, string> {
  const keys = Object.entries(credentials).map(([provider, { api_key }]) => [provider, api_key]);
  return Object.fromEntries(keys.filter(([, key]) => key));
}

/**
 * Keeps the agent runtime's credentials up to date: the access token, the saved API keys, and the sign-ins
 * found on this computer. Updates are delivered one at a time, and dropped if the account or the runtime has
 * changed.
 */
export class RuntimeCredentialSynchronizer {
  private epoch = 0;
  private metadataRefresh: { task: Promise<void>; isDirty: boolean } | null = null;
  private updateQueue: Promise<unknown> = Promise.resolve();
  private acknowledged: {
    payload: string;
    token: ValidToken;
    tokenSince: number;
    client: DeliveryClient;
  } | null = null;
  private allocatedCredentialVersion = 0;
  private deliveredCredentialVersion = 0;
  private providerSnapshot = createEmptyProviderCredentials();
  private machineState: MachineCredentialState | null = null;
  private recoveryInFlight: Promise<void> | null = null;
  private recoveryAttemptedVersion: number | null = null;
  private readonly refreshRetry = new RetrySchedule();
  private readonly recoveryRetry = new RetrySchedule();

  constructor(private readonly options: SynchronizerOptions) {}

  /** Sends the complete configuration including the credentials, even if nothing has changed. */
  configureRuntime(prepare: () => Promise<RuntimeConfiguration>): Promise<void> {
    return this.enqueue(async () => {
      const client = this.requireReadySidecar();
      const assertCurrent = this.createChangeCheck(client);
      const [configuration] = await Promise.all([prepare(), this.refreshLocalMetadata()]);
      const resolution = await this.resolveAccessToken();
      assertCurrent();
      const payload = this.payload(resolution);
      const version = this.nextCredentialVersion();
      await client.configureRuntime({
        ...configuration,
        ...this.message(payload, version),
        githubAuth: undefined,
      });
      assertCurrent();
      this.acknowledge(client, payload, version);
    });
  }

  /**
   * Sends the credentials if they have changed, and returns their version. With `force`, renews the access token first,
   * and sends the credentials in any case.
   */
  async updateCredentials(force: boolean, refreshesMetadata = false): Promise<number> {
    if (refreshesMetadata) {
      const assertCurrent = this.createChangeCheck();
      await this.refreshLocalMetadata();
      assertCurrent();
    }
    return this.enqueue(() => this.deliverUpdate(force));
  }

  /** Sends the API keys and this computer's sign-ins to the runtime again, after they have changed. */
  async refreshCredentials({
    forceMachineRecheck = true,
    retryOnFailure = false,
  } = {}): Promise<void> {
    const assertCurrent = this.createChangeCheck();
    try {
      this.requireReadySidecar();
      await this.options.resolveCodingCredentials(forceMachineRecheck);
      assertCurrent();
      await this.updateCredentials(false, true);
      this.refreshRetry.reset();
    } catch (error) {
      if (retryOnFailure && isRetryable(error) && !this.options.isShuttingDown()) {
        this.refreshRetry.schedule(() =>
          this.refreshCredentials({ retryOnFailure }).catch(this.options.onRetryError),
        );
      }
      throw error;
    }
  }

  async refreshAuthenticationCredentials(): Promise<void> {
    this.requireReadySidecar();
    await this.updateCredentials(false);
  }

  /**
   * Renews the credentials after the runtime has reported that they were rejected. `observedCredentialVersion` is the
   * version of the rejected credentials.
   */
  recoverAutomatically(observedCredentialVersion?: number): Promise<void> {
    const logDetails = { observedCredentialVersion };
    if (this.recoveryInFlight) {
      console.info('[Backend] coalesced sidecar credential recovery event', logDetails);
      return this.recoveryInFlight.catch(() => {});
    }
    const { deliveredCredentialVersion } = this;
    if (observedCredentialVersion !== undefined) {
      if (observedCredentialVersion < deliveredCredentialVersion) {
        console.info('[Backend] ignored stale sidecar credential recovery event', {
          ...logDetails,
          deliveredCredentialVersion,
        });
        return Promise.resolve();
      }
      if (observedCredentialVersion === this.recoveryAttemptedVersion) {
        console.info('[Backend] ignored duplicate sidecar credential recovery event', logDetails);
        return Promise.resolve();
      }
      this.recoveryAttemptedVersion = observedCredentialVersion;
    }
    const { generation } = this.options.cloud.credentialProvider();
    console.info('[Backend] starting sidecar credential recovery', {
      ...logDetails,
      authGeneration: generation,
    });
    const recovery = this.recover(observedCredentialVersion).finally(() => {
      if (this.recoveryInFlight === recovery) this.recoveryInFlight = null;
    });
    this.recoveryInFlight = recovery;
    return recovery;
  }

  configureError(resolution: Exclude<TokenResolution, ValidToken>): Error {
    return resolution.status === 'refresh_failed'
      ? createSidecarReadinessError(resolution.message)
      : createSidecarReadinessError('The cloud runtime requires an authenticated session.', {
          code: SIDECAR_AUTH_REQUIRED_CODE,
          retryable: false,
        });
  }

  /** Discards everything known about the runtime's process, because it has ended or been replaced. */
  reset(): void {
    this.epoch += 1;
    this.metadataRefresh = null;
    this.updateQueue = Promise.resolve();
    this.acknowledged = null;
    this.allocatedCredentialVersion = 0;
    this.deliveredCredentialVersion = 0;
    this.providerSnapshot = createEmptyProviderCredentials();
    this.machineState = null;
    this.recoveryInFlight = null;
    this.recoveryAttemptedVersion = null;
    this.refreshRetry.reset();
    this.recoveryRetry.reset();
  }

  getMachineState = (): MachineCredentialState =>
    this.machineState ?? this.options.emptyMachineState();

  /**
   * Rereads the saved API keys and this computer's sign-ins. If it is called again while it is still reading, it
   * starts over, and all callers get the final result.
   */
  refreshLocalMetadata(): Promise<void> {
    if (this.metadataRefresh) {
      this.metadataRefresh.isDirty = true;
      return this.metadataRefresh.task;
    }
    const refresh = { task: Promise.resolve(), isDirty: true };
    const assertCurrent = this.createChangeCheck();
    const readAll = async () => {
      while (refresh.isDirty) {
        refresh.isDirty = false;
        const [snapshot, machine] = await Promise.all([
          this.options.getLocalProviderCredentialSnapshot?.(),
          this.options.detectMachineCredentials?.(false),
        ]);
        assertCurrent();
        if (refresh.isDirty) continue;
        this.providerSnapshot = snapshot ?? this.providerSnapshot;
        this.machineState = machine ?? this.getMachineState();
      }
    };
    this.metadataRefresh = refresh;
    refresh.task = readAll().finally(() => {
      if (this.metadataRefresh === refresh) this.metadataRefresh = null;
    });
    return refresh.task;
  }

  async resolveAccessToken(force = false): Promise<TokenResolution> {
    const { cloud, now = Date.now } = this.options;
    const before = cloud.credentialProvider();
    const toValidToken = (snapshot: CloudCredentialSnapshot): ValidToken | null => {
      const { accessToken, accountId, generation } = snapshot;
      return accessToken && accountId && !isKnownExpired(accessToken, now())
        ? { status: 'ok', accessToken, accountId, generation }
        : null;
    };
    const current = toValidToken(before);
    const applied = this.acknowledged?.token;
    const isNewer =
      applied &&
      current &&
      (current.generation > applied.generation || current.accessToken !== applied.accessToken);
    if (force && isNewer) return current;

    const failed = (reason: string | null): TokenResolution => {
      if (!force && current) return current;
      const message = [SIDECAR_TOKEN_REFRESH_FAILED_MESSAGE, reason].filter(Boolean).join(' ');
      return { status: 'refresh_failed', message };
    };
    let outcome: RefreshOutcome;
    try {
      outcome = await cloud.refreshAccessToken({ force });
    } catch (error) {
      return failed(getErrorMessage(error));
    }
    if (outcome.status === 'transient') return failed(outcome.reason);
    if (outcome.status !== 'ok' || !outcome.accessToken) return { status: 'no_credentials' };
    const after = cloud.credentialProvider();
    const accountId = getTextOrNull(after.accountId) ?? getTextOrNull(before.accountId);
    if (!accountId) return { status: 'no_credentials' };
    const isAhead = after.accessToken && after.generation >= outcome.generation;
    return {
      status: 'ok',
      accessToken: (isAhead && after.accessToken) || outcome.accessToken,
      accountId,
      generation: Math.max(after.generation, outcome.generation),
    };
  }

  private async recover(observedCredentialVersion?: number): Promise<void> {
    const { epoch } = this;
    try {
      await this.enqueue(async () => {
        const { tokenSince = 0 } = this.acknowledged ?? {};
        const hasReceivedNewerToken =
          observedCredentialVersion !== undefined && observedCredentialVersion < tokenSince;
        if (!hasReceivedNewerToken) await this.deliverUpdate(true);
      });
      if (this.epoch !== epoch) return;
      this.refreshRetry.reset();
      this.recoveryRetry.reset();
    } catch (error) {
      if (this.epoch === epoch) {
        if (this.recoveryAttemptedVersion === observedCredentialVersion) {
          this.recoveryAttemptedVersion = null;
        }
        if (isRetryable(error) && !this.options.isShuttingDown()) {
          this.recoveryRetry.schedule(() =>
            this.recoverAutomatically(observedCredentialVersion).catch(this.options.onRetryError),
          );
        }
      }
      throw error;
    }
  }

  private currentAccountId = (): string | null =>
    this.options.cloud.credentialProvider().accountId ?? this.options.getFallbackAccountId();

  /**
   * Returns a function that throws an error if the account, the session or the client has changed since the function
   * was created. Callers use it after each `await`.
   */
  private createChangeCheck(client?: DeliveryClient): () => void {
    const isSame = createFence(() => this.epoch, this.currentAccountId);
    return () => {
      const { hasSession, isShuttingDown, getSidecarClient } = this.options;
      const isCurrentClient = !client || getSidecarClient() === client;
      if (isSame() && isCurrentClient && hasSession() && !isShuttingDown()) return;
      throw createSidecarReadinessError('Runtime session changed during credential discovery', {
        retryable: false,
      });
    };
  }

  private requireReadySidecar(): DeliveryClient {
    const { hasSession, isShuttingDown, getSidecarClient } = this.options;
    const client = getSidecarClient();
    if (isShuttingDown() || !hasSession() || !client?.isReady()) {
      throw createSidecarReadinessError('Sidecar runtime not ready');
    }
    return client;
  }

  private enqueue<Result>(deliver: () => Promise<Result>): Promise<Result> {
    const assertCurrent = this.createChangeCheck();
    const delivery = this.updateQueue.then(() => {
      assertCurrent();
      return deliver();
    });
    this.updateQueue = delivery.catch(() => {});
    return delivery;
  }

  private async deliverUpdate(force: boolean): Promise<number> {
    const client = this.requireReadySidecar();
    const assertCurrent = this.createChangeCheck(client);
    const resolution = await this.resolveAccessToken(force);
    assertCurrent();
    const payload = this.payload(resolution);
    const { acknowledged } = this;
    const isRepetition =
      acknowledged?.client === client && acknowledged.payload === serializePayload(payload);
    if (!force && isRepetition) return this.deliveredCredentialVersion;
    const version = this.nextCredentialVersion();
    await client.updateRuntimeCredentials({
      ...this.message(payload, version),
      githubAuth: undefined,
    });
    assertCurrent();
    this.acknowledge(client, payload, version);
    return version;
  }

  private payload(resolution: TokenResolution): CredentialPayload {
    if (resolution.status !== 'ok') throw this.configureError(resolution);
    return {
      token: resolution,
      providerSnapshot: this.providerSnapshot,
      machineState: this.getMachineState(),
    };
  }

  private message({ token, providerSnapshot, machineState }: CredentialPayload, version: number) {
    return {
      accessToken: token.accessToken,
      accountId: token.accountId,
      providerSecrets: getApiKeys(providerSnapshot),
      providerMetadata: { ...providerSnapshot.metadata },
      machineState: { ...machineState },
      credentialVersion: version,
    };
  }

  /** Returns a version that is higher than all earlier ones: the current time, or the last version plus one. */
  private nextCredentialVersion(): number {
    const { now = Date.now } = this.options;
    this.allocatedCredentialVersion = Math.max(
      this.allocatedCredentialVersion + 1,
      this.deliveredCredentialVersion + 1,
      now(),
    );
    return this.allocatedCredentialVersion;
  }

  private acknowledge(client: DeliveryClient, payload: CredentialPayload, version: number): void {
    this.allocatedCredentialVersion = Math.max(this.allocatedCredentialVersion, version);
    this.deliveredCredentialVersion = Math.max(this.deliveredCredentialVersion, version);
    const { token } = payload;
    const isSameToken = this.acknowledged?.token.accessToken === token.accessToken;
    const tokenSince = (isSameToken && this.acknowledged?.tokenSince) || version;
    this.acknowledged = { payload: serializePayload(payload), token, tokenSince, client };
    this.recoveryRetry.reset();
    if (this.recoveryAttemptedVersion !== null && version > this.recoveryAttemptedVersion) {
      this.recoveryAttemptedVersion = null;
    }
  }
}
