import { randomUUID } from 'node:crypto';
import { KeyedQueue } from '../../../base/common/keyed-queue';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import { readTokenClaims } from '../../../base/common/token-claims';
import type { DiagnosticsConsentStatus } from '../../shared/channels/diagnostics';
import {
  DIAGNOSTICS_POLICY,
  fromRemote,
  ignoreConsentFromOtherDevices,
  type LocalConsentRecord,
  NO_CONSENT,
  type RemoteDiagnosticsConsent,
  toStatus,
} from './consent-record';
import {
  type ConsentChange,
  type DiagnosticsApiClient,
  DiagnosticsApiError,
} from './diagnostics-api-client';
import type { DiagnosticsDeviceIdStore } from './diagnostics-device-id-store';
import type { DiagnosticsRuntime } from './diagnostics-runtime';
import type { LocalConsentStore } from './local-consent-store';
import { scheduleCall } from './schedule-call';

export interface ConsentControllerOptions {
  api: Pick<DiagnosticsApiClient, 'get' | 'set' | 'cancel'>;
  device: Pick<DiagnosticsDeviceIdStore, 'getDeviceId' | 'accountScope'>;
  store: Pick<LocalConsentStore, 'read' | 'write' | 'remove'>;
  runtime: Pick<DiagnosticsRuntime, 'apply' | 'deactivate'>;
  getAccessToken: () => string | null;
  /** Returns the signed-in account, even while the cloud service is unreachable and there is no access token. */
  getAccountId: () => string | null;
  now?: () => number;
}

const SIGNED_OUT = 'Authentication is required';
const UNREADABLE = 'Cannot check diagnostic sharing. Please try again.';

/** Returns whether the cloud service rejected the access token, in which case trying again wouldn't help. */
const isUnauthorized = (error: unknown) =>
  error instanceof DiagnosticsApiError && [401, 403].includes(error.status);

/**
 * Manages whether logs of this computer are shared, separately for each account. Sharing starts only after the cloud
 * service has confirmed the user's consent. When the user withdraws the consent, sharing stops immediately, even if the
 * cloud service can't be reached.
 */
export class DiagnosticsConsentController {
  /** Runs all requests about the user's consent to share logs one after another. */
  private readonly turns = new KeyedQueue();
  private generation = 0;
  private latestChange = 0;
  private scope: string | null = null;
  /** The hashed IDs of accounts whose log-sharing consent the cloud service has confirmed since startup. */
  private readonly verified = new Set<string>();
  /**
   * The users' decisions to stop sharing logs, by hashed account ID, until the cloud service has received them. The
   * decisions are also stored on the disk, unless the disk is full.
   */
  private readonly pendingDenials = new Map<string, LocalConsentRecord>();
  private isDisposed = false;
  private cancelProofRefresh = () => {};
  private readonly now: () => number;

  constructor(private readonly options: ConsentControllerOptions) {
    this.now = options.now ?? Date.now;
  }

  getConsent = async (): Promise<DiagnosticsConsentStatus> => {
    this.refuseWhenDisposed();
    return this.turns.run('consent', () => this.readConsent());
  };

  setConsent = async (enabled: boolean): Promise<DiagnosticsConsentStatus> => {
    this.refuseWhenDisposed();
    if (!this.options.getAccessToken() && (enabled || !this.options.getAccountId())) {
      throw new Error(SIGNED_OUT);
    }
    this.cancelRequests();
    this.latestChange += 1;
    const change = this.latestChange;
    const isOvertaken = () => change !== this.latestChange;
    const status = await this.turns
      .run('consent', async () => (isOvertaken() ? null : this.changeConsent(enabled)))
      .catch((error) => {
        if (isOvertaken()) return null;
        throw error;
      });
    return status && !isOvertaken() ? status : this.getConsent();
  };

  cancelRequests(): void {
    this.generation += 1;
    this.options.api.cancel();
  }

  dispose(): void {
    this.isDisposed = true;
    this.cancelRequests();
    this.cancelProofRefresh();
  }

  private refuseWhenDisposed(): void {
    if (this.isDisposed) throw new Error('Diagnostics controller is closed');
  }

  private async readConsent(): Promise<DiagnosticsConsentStatus> {
    this.refuseWhenDisposed();
    const { api, runtime, device } = this.options;
    const { generation } = this;
    const token = this.options.getAccessToken();
    if (!token) return this.readWithoutAccessToken();
    const scope = await this.selectScope(token);
    const local = await this.recordOf(scope);
    if (local.state === 'denied_pending_sync') {
      return this.resendDenial(token, scope, local, generation);
    }
    const localStatus = toStatus(local, this.now());
    const isProven =
      local.policyVersion === DIAGNOSTICS_POLICY && (local.proofExpiresAt ?? 0) > this.now();
    if (this.verified.has(scope) && isProven && local.uploadAvailable) {
      return this.sync(scope, local);
    }
    if (!localStatus.enabled) await runtime.deactivate(localStatus.consentEpoch ?? undefined);

    let remoteConsent: RemoteDiagnosticsConsent | null = null;
    try {
      remoteConsent = await api.get(token, await device.getDeviceId());
    } catch (error) {
      if (isUnauthorized(error)) {
        this.verified.delete(scope);
        await runtime.deactivate();
      }
    }
    if (this.options.getAccessToken() !== token) return toStatus(local, this.now());
    if (this.generation !== generation) return this.storedStatus(scope);
    if (!remoteConsent) {
      if (this.verified.has(scope)) await this.sync(scope, local);
      throw new Error(UNREADABLE);
    }
    return this.accept(
      scope,
      ignoreConsentFromOtherDevices(fromRemote(remoteConsent, this.now()), local),
    );
  }

  private async readWithoutAccessToken(): Promise<DiagnosticsConsentStatus> {
    const accountId = this.options.getAccountId();
    if (!accountId) return this.forgetAccount();
    const local = await this.recordOf(await this.enterScope(accountId));
    if (local.state === 'allowed' || local.state === 'unset') throw new Error(UNREADABLE);
    return toStatus(local, this.now());
  }

  private async changeConsent(enabled: boolean): Promise<DiagnosticsConsentStatus> {
    const token = this.options.getAccessToken();
    if (!token) {
      const accountId = this.options.getAccountId();
      if (enabled || !accountId) throw new Error(SIGNED_OUT);
      const scope = await this.enterScope(accountId);
      await this.denyHere(scope, await this.recordOf(scope), randomUUID());
      return this.storedStatus(scope);
    }
    const { generation } = this;
    const scope = await this.selectScope(token);
    const current = await this.recordOf(scope);
    const changeId = randomUUID();
    if (!enabled) await this.denyHere(scope, current, changeId);
    const remoteConsent = await this.send(token, {
      state: enabled ? 'allowed' : 'denied',
      policyVersion: DIAGNOSTICS_POLICY,
      expectedRevision: current.revision,
      changeId,
    });
    if (this.options.getAccessToken() !== token) return this.storedStatus(scope);
    if (this.generation !== generation) return this.readConsent();
    return this.accept(scope, fromRemote(remoteConsent, this.now()));
  }

  /** Stops sharing diagnostics immediately, even if the cloud service can't be reached to store the user's decision. */
  private async denyHere(
    scope: string,
    current: LocalConsentRecord,
    changeId: string,
  ): Promise<void> {
    const ended = this.endSharing();
    this.verified.delete(scope);
    const denial: LocalConsentRecord = {
      ...current,
      state: 'denied_pending_sync',
      consentEpoch: null,
      proofExpiresAt: null,
      pendingChangeId: changeId,
    };
    this.pendingDenials.set(scope, denial);
    try {
      await this.options.store.write(scope, denial);
    } catch {
      // Deletes the saved consent to share logs, so that sharing doesn't resume after a restart.
      await this.options.store.remove(scope).catch(() => {});
    }
    await ended;
  }

  private async resendDenial(
    token: string,
    scope: string,
    denial: LocalConsentRecord,
    generation: number,
  ): Promise<DiagnosticsConsentStatus> {
    await this.endSharing();
    let remoteConsent: RemoteDiagnosticsConsent;
    try {
      remoteConsent = await this.send(token, {
        state: 'denied',
        policyVersion: denial.policyVersion || DIAGNOSTICS_POLICY,
        expectedRevision: denial.revision,
        changeId: denial.pendingChangeId ?? randomUUID(),
      });
    } catch {
      return this.sync(scope, denial);
    }
    if (this.options.getAccessToken() !== token) return toStatus(denial, this.now());
    if (this.generation !== generation) return this.storedStatus(scope);
    return this.accept(scope, fromRemote(remoteConsent, this.now()));
  }

  /**
   * Sends a change of the consent. If the cloud service has a newer revision, for example because a response was lost,
   * sends the change again with that revision.
   */
  private async send(token: string, change: ConsentChange): Promise<RemoteDiagnosticsConsent> {
    const { api, device } = this.options;
    const deviceId = await device.getDeviceId();
    try {
      return await api.set(token, deviceId, change);
    } catch (error) {
      if (!(error instanceof DiagnosticsApiError) || isUnauthorized(error)) throw error;
      const { revision } = await api.get(token, deviceId);
      if (revision === change.expectedRevision) throw error;
      return api.set(token, deviceId, { ...change, expectedRevision: revision });
    }
  }

  private async selectScope(token: string): Promise<string> {
    const subject = getTextOrNull(readTokenClaims(token).sub);
    if (!subject) throw new Error('Invalid access token');
    return this.enterScope(subject);
  }

  private async enterScope(subject: string): Promise<string> {
    const scope = await this.options.device.accountScope(subject);
    if (this.scope !== null && this.scope !== scope) void this.endSharing();
    this.scope = scope;
    return scope;
  }

  private async endSharing(): Promise<void> {
    await this.options.runtime.deactivate().catch((error) => {
      console.warn(
        '[diagnostics] Could not delete the logs that were collected for sharing',
        error,
      );
    });
  }

  private async forgetAccount(): Promise<DiagnosticsConsentStatus> {
    this.scope = null;
    this.verified.clear();
    await this.options.runtime.deactivate();
    this.cancelProofRefresh();
    return toStatus(NO_CONSENT, this.now());
  }

  private recordOf = async (scope: string): Promise<LocalConsentRecord> =>
    this.pendingDenials.get(scope) ?? (await this.options.store.read(scope));

  private storedStatus = async (scope: string) => toStatus(await this.recordOf(scope), this.now());

  private async accept(
    scope: string,
    record: LocalConsentRecord,
  ): Promise<DiagnosticsConsentStatus> {
    this.verified.add(scope);
    try {
      await this.options.store.write(scope, record);
      this.pendingDenials.delete(scope);
    } catch (error) {
      if (record.state === 'allowed') throw error;
      // If the decision to stop sharing can't be stored, deletes the earlier consent. Logs aren't shared without a
      // stored consent.
      await this.options.store.remove(scope).catch(() => {});
    }
    return this.sync(scope, record);
  }

  /** Starts or stops sharing logs, depending on the stored consent. */
  private async sync(scope: string, record: LocalConsentRecord): Promise<DiagnosticsConsentStatus> {
    const { runtime } = this.options;
    const status = toStatus(record, this.now());
    if (this.isDisposed) return { ...status, enabled: false };
    if (status.enabled) await runtime.apply(scope, status);
    else await runtime.deactivate(status.consentEpoch ?? undefined);
    this.scheduleProofRefresh(status);
    return status;
  }

  private scheduleProofRefresh({ enabled, proofExpiresAt }: DiagnosticsConsentStatus): void {
    this.cancelProofRefresh();
    if (!enabled || proofExpiresAt === null || this.isDisposed) return;
    this.cancelProofRefresh = scheduleCall(proofExpiresAt, () => {
      this.getConsent().catch(() => {});
    });
  }
}
