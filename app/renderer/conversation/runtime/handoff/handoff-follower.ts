/*
 * Keeps the handoff state of one conversation current in a snapshot store. Records from status
 * requests, waking, recovery and moves go through `accept`, which publishes them, syncs the
 * preview if the place or phase has changed, and schedules the next poll. `start` begins the
 * tracking; the function it returns aborts the signal and raises the sequence number, so late
 * status answers are dropped. Cloud readiness has a timer of its own, which begins with the first
 * call of `retryCloudReadiness`.
 */
import { getErrorMessage } from '../../../../../base/common/message-of';
import type { HandoffReadinessAnswer } from '../../../../features/runtime-handoff/contract/runtime-handoff';
import {
  isCloudAuthority,
  isHandoffInFlight,
  type RuntimeHandoffStatus,
} from '../../../../shared/runtime-handoff';
import {
  createInitialHandoffState,
  getHandoffPollDelay,
  type HandoffState,
  isConnected,
  needsHandoffPolling,
} from '../../../handoff/handoff-state';
import { runtimeHandoffClient } from '../../../handoff/runtime-handoff-client';
import { getCloudHandoffsApi } from '../../../services/platform/main-process';
import { createSnapshotStore } from '../../../services/snapshot-store';
import { withChanges } from '../../actor/with-changes';
import { parseCloudReadiness, UNREACHABLE } from './cloud-readiness';
import { type PreviewOptions, PreviewSync } from './preview-sync';

export interface HandoffOptions extends PreviewOptions {
  /** Whether the user may move the chat to the cloud. */
  continueInCloudEnabled: boolean;
}

const SHOW_LOCATING_AFTER_MS = 150;
const REPORT_AFTER_FAILURES = 3;
const MIN_TOUCH_INTERVAL_MS = 30_000;
const RECHECK_READY_MS = 60_000;
const RECHECK_MS = 5000;
const ACTIVITY_EVENTS = ['pointerdown', 'keydown', 'visibilitychange'];

const warningsOf = ({ warnings }: RuntimeHandoffStatus): string[] =>
  Array.isArray(warnings) ? warnings.filter((warning) => typeof warning === 'string') : [];

/**
 * Identifies what matters for the preview and the notification. A record that differs only in its
 * warnings, for example, is published but has the same key, so the preview isn't synced again.
 */
const keyOf = (record: RuntimeHandoffStatus | null) =>
  record && JSON.stringify([record.handoff_id, record.phase, record.runtime_connected]);

/** Tracks whether a conversation runs on a computer or in the cloud, as long as the conversation is on the screen. */
export class HandoffFollower {
  readonly store;
  private readonly preview: PreviewSync;
  /**
   * Incremented by each status request and when tracking stops. An answer only counts if the
   * number is still the one its request was given.
   */
  private sequence = 0;
  private failures = 0;
  private pollTimer: ReturnType<typeof setTimeout> | undefined;
  private readinessTimer: ReturnType<typeof setTimeout> | undefined;
  private checkingReadiness: Promise<void> | null = null;
  private refreshing: Promise<string | null> | null = null;
  private lastTouch = Number.NEGATIVE_INFINITY;
  private leaving = new AbortController();

  constructor(
    private readonly conversationId: string,
    private readonly options: () => HandoffOptions,
  ) {
    const known = runtimeHandoffClient.getCachedAuthorityStatus(conversationId);
    this.store = createSnapshotStore<HandoffState>(createInitialHandoffState(known));
    this.preview = new PreviewSync(conversationId, this.store, options);
  }

  /** Starts tracking the conversation. Returns a function that stops this. */
  start(): () => void {
    // An aborted controller can't be used again, so each start needs a new one.
    this.leaving = new AbortController();
    const { signal } = this.leaving;
    // If the first status arrives within 150 ms, the timer is cleared before it fires, so the
    // locating message doesn't flash.
    const locating = setTimeout(() => this.change({ isLocating: true }), SHOW_LOCATING_AFTER_MS);
    for (const sign of ACTIVITY_EVENTS) {
      // Listens in the capture phase, so that a component that stops the propagation of an event
      // while it bubbles doesn't hide the activity. The signal removes the listeners.
      document.addEventListener(sign, this.touch, { signal, capture: true });
    }
    // The store can already hold a record here. If the first answer has the same key, `accept`
    // doesn't sync the preview, so it has to happen now.
    this.syncPreview();
    void this.refreshStatus().finally(() => {
      clearTimeout(locating);
      this.change({ isLocating: false });
    });
    return () => {
      this.leaving.abort();
      this.sequence += 1;
      clearTimeout(locating);
      clearTimeout(this.pollTimer);
      clearTimeout(this.readinessTimer);
      this.preview.end();
    };
  }

  refreshStatus = async (): Promise<void> => {
    // `renewPreview` is already reading the status. No poll gets lost, because `refreshPreview`
    // schedules one when it finishes.
    if (this.refreshing) return;
    this.sequence += 1;
    const ownSequence = this.sequence;
    try {
      const record = await runtimeHandoffClient.getStatus(this.conversationId);
      if (ownSequence !== this.sequence) return;
      this.failures = 0;
      this.change({ failure: null });
      this.accept(record);
    } catch (error) {
      if (ownSequence !== this.sequence) return;
      this.failures += 1;
      if (this.failures >= REPORT_AFTER_FAILURES) this.change({ failure: getErrorMessage(error) });
      this.schedulePoll();
    }
  };

  /** Updates the preview. Called when the chat's folder has changed, or has become known. */
  syncPreview = (): void => {
    const { record } = this.store.getSnapshot();
    if (record) void this.preview.sync(record);
  };

  wakeAgent = async (): Promise<void> => {
    if (this.store.getSnapshot().isWaking) return;
    const { signal } = this.leaving;
    this.change({ isWaking: true, wakeError: null });
    try {
      const record = await runtimeHandoffClient.wake(this.conversationId, signal);
      if (signal.aborted) return;
      // Accepts the record even if the agent hasn't connected, so that the state is current and
      // polling continues. The error thrown below is caught in this method and shown as
      // `wakeError`.
      this.accept(record);
      if (!record.runtime_connected) {
        throw new Error('The agent has not connected yet. Try waking it again.');
      }
    } catch (error) {
      const wakeError = getErrorMessage(error) || 'Could not wake the agent. Try again.';
      if (!signal.aborted) this.change({ wakeError });
    } finally {
      this.change({ isWaking: false });
    }
  };

  refreshPreview = (): Promise<string | null> => {
    // Simultaneous callers share one promise. It is cleared before the poll is scheduled, because
    // `refreshStatus` does nothing while it is set.
    this.refreshing ??= this.renewPreview().finally(() => {
      this.refreshing = null;
      this.schedulePoll();
    });
    return this.refreshing;
  };

  retryRecovery = async (): Promise<void> => {
    const { record } = this.store.getSnapshot();
    if (!record?.recovery_required) return;
    try {
      const id = record.handoff_id ?? '';
      this.accept(await runtimeHandoffClient.retryRecovery(this.conversationId, id));
      this.change({ failure: null });
    } catch (error) {
      this.change({ failure: getErrorMessage(error) || 'Runtime recovery could not be retried' });
    }
  };

  retryCloudReadiness = async (): Promise<void> => {
    const bridge = getCloudHandoffsApi();
    if (!this.options().continueInCloudEnabled || !bridge) return;
    // The bridge is only asked if no check is running, because `??=` doesn't evaluate its right
    // side otherwise. A manual retry therefore joins the check that the timer has started.
    this.checkingReadiness ??= this.checkReadiness(bridge.readiness()).finally(() => {
      this.checkingReadiness = null;
    });
    await this.checkingReadiness;
  };

  shiftToVm = async (
    conversationId: string,
    projectPath: string,
    localOriginRuntimeId: string,
  ): Promise<string[]> => {
    // An empty list also means that a move succeeded without warnings, so callers can't tell from
    // the result whether a move took place.
    if (!this.options().continueInCloudEnabled) return [];
    return this.move('start', async () => {
      // Happens before the move is requested. If it fails, the chat isn't moved, and `move`
      // reports the error.
      await this.preview.rememberPreviewConfig(projectPath);
      const bridge = getCloudHandoffsApi();
      if (!bridge) {
        const request = {
          project_path: projectPath,
          local_origin_runtime_id: localOriginRuntimeId,
        };
        const handoff = await runtimeHandoffClient.start(conversationId, request);
        return { handoff, warnings: warningsOf(handoff) };
      }
      const request = { conversationId, projectPath, localOriginRuntimeId };
      const response = await bridge.start(request);
      if (response.success) return response;
      throw new Error(response.error || 'Failed to secure the cloud handoff.');
    });
  };

  resumeLocal = (conversationId: string, localOriginRuntimeId: string): Promise<string[]> =>
    this.move('return', async () => {
      const bridge = getCloudHandoffsApi();
      const { projectPath } = this.options();
      if (!bridge) {
        const request = { local_origin_runtime_id: localOriginRuntimeId };
        const handoff = await runtimeHandoffClient.resumeLocal(conversationId, request);
        this.preview.noteReturn(null);
        return { handoff, warnings: warningsOf(handoff) };
      }
      const request = { conversationId, projectPath, localOriginRuntimeId };
      const response = await bridge.resumeLocal(request);
      if (!response.success) {
        throw new Error(response.error || 'Failed to restore the cloud workspace locally.');
      }
      // `move` passes the record to `accept` only after this, so the preview knows the folder
      // before it is synced with the new place.
      this.preview.noteReturn(response.projectPath);
      return { handoff: response.handoff, warnings: warningsOf(response.handoff) };
    });

  /** Updates the state. Only notifies subscribers if a value has changed, to avoid unnecessary rendering. */
  private change(state: Partial<HandoffState>): void {
    this.store.publish((before) => withChanges(before, state));
  }

  private accept(record: RuntimeHandoffStatus | null): void {
    // The move methods take the conversation's ID from their caller, so a record can belong to
    // another conversation. It must not replace this one's state.
    if (record && record.conversation_id !== this.conversationId) return;
    const before = this.store.getSnapshot().record;
    if (record) runtimeHandoffClient.reconcileAuthorityStatus(record);
    if (JSON.stringify(record) !== JSON.stringify(before)) this.change({ record });
    if (record && keyOf(record) !== keyOf(before)) {
      void this.preview.sync(record);
      this.notifyOfArrival(before, record);
    }
    if (record && isConnected(record)) {
      this.change({ wakeError: null });
      this.touch();
    }
    this.schedulePoll();
  }

  private schedulePoll(): void {
    // Clearing the old timer first ensures that there is at most one pending poll, however many
    // callers schedule one.
    clearTimeout(this.pollTimer);
    const { record } = this.store.getSnapshot();
    // Without a record, polling only goes on after a failure. An answer that there is no handoff
    // ends it.
    const isWanted = record ? needsHandoffPolling(record) : this.failures > 0;
    if (!isWanted || this.leaving.signal.aborted) return;
    const delay = getHandoffPollDelay(record, this.failures);
    this.pollTimer = setTimeout(() => void this.refreshStatus(), delay);
  }

  /** Tells the service that the user is active, because an unused cloud sandbox is suspended. */
  private touch = (): void => {
    const { record, action } = this.store.getSnapshot();
    const isAwake = record && isConnected(record) && record.runtime_provider === 'daytona';
    if (!isAwake || action || this.options().viewOnly || document.hidden) return;
    if (performance.now() - this.lastTouch < MIN_TOUCH_INTERVAL_MS) return;
    // Set before the request, so that further events don't send another one while it is running.
    // After a report at 10 s, the next is possible at 40 s, unless the request fails, which lifts
    // the limit at once.
    this.lastTouch = performance.now();
    runtimeHandoffClient.touch(this.conversationId).catch(() => {
      this.lastTouch = Number.NEGATIVE_INFINITY;
    });
  };

  private notifyOfArrival(before: RuntimeHandoffStatus | null, record: RuntimeHandoffStatus): void {
    // The previous record must show a move in progress. Opening a chat that already runs in the
    // cloud therefore causes no notification.
    const hasArrived = before && isHandoffInFlight(before) && record.phase === 'active_cloud';
    if (!hasArrived || !this.options().continueInCloudEnabled) return;
    if (window.Notification?.permission !== 'granted') return;
    new Notification('Cloud session is ready', { body: 'Your task is now running in cloud.' });
  }

  private async renewPreview(): Promise<string | null> {
    try {
      let record = await runtimeHandoffClient.getStatus(this.conversationId);
      if (!record) return null;
      // A disconnected cloud agent is woken first, except for someone who only views the chat.
      if (isCloudAuthority(record) && !record.runtime_connected && !this.options().viewOnly) {
        record = await runtimeHandoffClient.wake(this.conversationId, this.leaving.signal);
      }
      // Publishes the record without `accept`, which could start a sync of the preview alongside
      // the refresh on the next line.
      this.change({ record });
      return await this.preview.refresh(record);
    } catch (error) {
      const cloudError = getErrorMessage(error) || 'Failed to refresh preview.';
      this.store.publish((state) => ({ ...state, preview: { ...state.preview, cloudError } }));
      return null;
    }
  }

  private async move(
    action: 'start' | 'return',
    run: () => Promise<{ handoff: RuntimeHandoffStatus; warnings: string[] }>,
  ): Promise<string[]> {
    this.change({ action, failure: null });
    try {
      const { handoff, warnings } = await run();
      // `action` is still set here, so the call of `touch` within `accept` sends nothing until the
      // move has ended.
      this.accept(handoff);
      return warnings;
    } catch (error) {
      this.change({ failure: getErrorMessage(error) });
      // The state shows the failure, but the caller must learn of it too, because the returned
      // list only contains warnings.
      throw error;
    } finally {
      this.change({ action: null });
    }
  }

  private async checkReadiness(asking: Promise<HandoffReadinessAnswer>): Promise<void> {
    const { readiness } = this.store.getSnapshot();
    this.change({ readiness: { ...readiness, isChecking: true } });
    // A rejected request becomes a state like any other, so the next check is still scheduled.
    const next = await asking.then(parseCloudReadiness, () => UNREACHABLE);
    if (this.leaving.signal.aborted) return;
    this.change({ readiness: next });
    // Checks again after 60 seconds if the cloud is ready, and after 5 seconds otherwise. The
    // previous timer is cleared, because a manual retry can finish while it is pending.
    clearTimeout(this.readinessTimer);
    const delay = next.isReady ? RECHECK_READY_MS : RECHECK_MS;
    this.readinessTimer = setTimeout(() => void this.retryCloudReadiness(), delay);
  }
}
