import { rm } from 'node:fs/promises';
import { KeyedQueue } from '../../../base/common/keyed-queue';
import type { DiagnosticsConsentStatus } from '../../shared/channels/diagnostics';
import { ActiveSharingGrant, type SharingOptions } from './active-sharing-grant';
import { DIAGNOSTICS_POLICY } from './consent-record';
import type { LogSink } from './diagnostics-harness';
import type { WriteLog } from './raw-log-record';
import { scheduleCall } from './schedule-call';
import { type GrantIdentity, SharingStore } from './sharing-store';

export interface DiagnosticsRuntimeOptions extends SharingOptions {
  rootFolder: string;
  /**
   * Called when log sharing starts or stops. Discards incomplete log lines, so that nothing from before the user's
   * consent is shared.
   */
  captureBoundary: () => void;
}

interface SharingGrant extends GrantIdentity {
  expiresAt: number;
}

const LONGEST_PAUSE_MS = 60_000;

export const getLogCollectorRestartDelayMs = (restartCount: number): number =>
  Math.min(1000 * 2 ** Math.min(restartCount, 6), LONGEST_PAUSE_MS);

/** Returns the data that is needed to share logs, or null if the user hasn't allowed it. */
function toGrant(scope: string, consent: DiagnosticsConsentStatus): SharingGrant | null {
  const { enabled, policyVersion, consentEpoch, proofExpiresAt } = consent;
  const isValid = enabled && policyVersion === DIAGNOSTICS_POLICY && consentEpoch && proofExpiresAt;
  return isValid ? { scope, epoch: consentEpoch, expiresAt: proofExpiresAt } : null;
}

/**
 * Shares logs while the user's consent is valid. Requests to start or stop sharing are handled one after another. Each
 * compares `generation` to find out whether a newer request has replaced it.
 */
export class DiagnosticsRuntime implements LogSink {
  private readonly steps = new KeyedQueue();
  private generation = 0;
  private desired: SharingGrant | null = null;
  private store: SharingStore | null = null;
  private active: ActiveSharingGrant | null = null;
  private stops: Promise<unknown> = Promise.resolve();
  private restarts = 0;
  private cancelRestart = () => {};
  private cancelDeadline = () => {};

  constructor(private readonly options: DiagnosticsRuntimeOptions) {}

  capture: WriteLog = (source, stream, level, message) => {
    const grant = this.validGrant();
    if (grant && this.store?.belongsTo(grant)) {
      this.store.logs.write(source, stream, level, message);
    }
  };

  flushNow(): void {
    this.store?.logs.flushNow();
  }

  async apply(scope: string, consent: DiagnosticsConsentStatus): Promise<void> {
    const grant = toGrant(scope, consent);
    if (!grant || grant.expiresAt <= Date.now()) return this.deactivate();
    if (this.desired?.scope !== grant.scope || this.desired.epoch !== grant.epoch) {
      this.options.captureBoundary();
      this.stopActive();
    }
    const generation = this.want(grant);
    await this.inTurn(() => this.reconcile(generation));
  }

  async deactivate(epoch?: string): Promise<void> {
    const current = this.desired?.epoch ?? this.store?.identity.epoch;
    if (epoch !== undefined && current !== undefined && epoch !== current) return;
    if (current !== undefined) this.options.captureBoundary();
    this.want(null);
    this.stopActive();
    await this.inTurn(async () => {
      await this.stops;
      await this.closeStore();
      await rm(this.options.rootFolder, { recursive: true, force: true, maxRetries: 3 });
    });
  }

  /** Stops sharing until the next start of the application, without deleting the collected logs. */
  async suspend(): Promise<void> {
    this.want(null);
    this.stopActive();
    await this.inTurn(async () => {
      await this.stops;
      const { store } = this;
      this.store = null;
      await store?.suspend();
    });
  }

  private inTurn = (step: () => Promise<void>) => this.steps.run('sharing', step);

  private want(grant: SharingGrant | null): number {
    this.desired = grant;
    this.generation += 1;
    this.cancelRestart();
    this.cancelDeadline();
    return this.generation;
  }

  private validGrant = (): SharingGrant | null =>
    this.desired && this.desired.expiresAt > Date.now() ? this.desired : null;

  private stopActive(): void {
    const { active } = this;
    this.active = null;
    if (active) this.stops = Promise.all([this.stops, active.stop()]);
  }

  private async closeStore(): Promise<void> {
    const { store } = this;
    this.store = null;
    await store?.purge();
  }

  /**
   * While the user allows sharing logs, keeps the process that collects them running. If the consent is renewed,
   * extends the time for which the process may run. If there is a new consent, for example by another account, starts a
   * new process.
   */
  private async reconcile(generation: number): Promise<void> {
    const getWantedGrant = () => (this.generation === generation ? this.validGrant() : null);
    await this.stops;
    const grant = getWantedGrant();
    if (!grant) return;
    if (this.store && (!this.store.belongsTo(grant) || this.store.expiresAt <= Date.now())) {
      this.stopActive();
      await this.stops;
      await this.closeStore();
    }
    if (this.store) await this.store.renew(grant.expiresAt);
    else {
      const { rootFolder } = this.options;
      this.store = await SharingStore.open(rootFolder, grant, grant.expiresAt, Date.now());
    }
    if (!getWantedGrant()) return;
    this.cancelDeadline = scheduleCall(grant.expiresAt, () => this.end(grant.epoch));
    if (this.active) this.active.renew(grant.expiresAt);
    else await this.activate(this.store, generation);
  }

  private async activate(store: SharingStore, generation: number): Promise<void> {
    const { epoch } = store.identity;
    const active = new ActiveSharingGrant(store, this.options, () => this.end(epoch));
    this.active = active;
    const restart = () => {
      if (this.active !== active) return;
      this.stopActive();
      this.scheduleRestart(this.generation);
    };
    try {
      const { ended } = await active.start();
      void ended.then(restart);
    } catch (error) {
      if (generation === this.generation) {
        console.warn('[diagnostics] The collector of shared logs could not start', error);
      }
      restart();
    }
  }

  private scheduleRestart(generation: number): void {
    if (generation !== this.generation) return;
    const pause = getLogCollectorRestartDelayMs(this.restarts);
    this.restarts += 1;
    this.cancelRestart = scheduleCall(Date.now() + pause, () => {
      this.inTurn(() => this.reconcile(generation)).catch(() => this.scheduleRestart(generation));
    });
  }

  private end(epoch: string): void {
    this.deactivate(epoch).catch((error) => {
      console.warn(
        '[diagnostics] Could not delete the logs that were collected for sharing',
        error,
      );
    });
  }
}
