/*
 * Keeps a live view of the local agent runtime for one session: its status, the network state, a
 * running retry and how long the runtime has been missing. While the view is followed, bridge
 * events and polled status responses pass through applyNews or applyStatus to show, which
 * publishes them and updates the wait. The last status and the start of an outage are held at
 * module level, so they outlive a single connection and carry over to the next chat.
 */
import { withDeadline } from '../../../../base/common/deadline';
import type { BackendStatus } from '../../../shared/channels/backend';
import type { LocalRuntime } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';
import { isSameJson } from '../actor/same-json';
import { withChanges } from '../actor/with-changes';
import {
  REPORT_DELAY_AFTER_MS,
  REPORT_FAILURE_AFTER_MS,
  REPORT_INTERRUPTION_AFTER_MS,
  type ReadinessFacts,
} from './local-runtime-readiness';
import {
  applyRuntimeEvent,
  deriveLocalRuntimeStatus,
  initialLocalRuntimeStatus,
  type LocalRuntimeStatus,
  type RuntimeEvent,
} from './local-runtime-status';

/**
 * Limits both how long a new connection may start with the remembered status and how long an
 * outage keeps its start time while nothing follows the runtime.
 */
const STATUS_VALID_MS = 5000;
const REFRESH_MS = 1000;
const RETRY_TIMEOUT_MS = 5000;
/**
 * Must be in ascending order, because countWait takes the last delay that has passed and the first
 * that has not.
 */
const NOTICE_DELAYS_MS = [
  REPORT_INTERRUPTION_AFTER_MS,
  REPORT_FAILURE_AFTER_MS,
  REPORT_DELAY_AFTER_MS,
];

interface LastSnapshot {
  bridge: LocalRuntime;
  sessionId: string | null;
  status: LocalRuntimeStatus;
  wasReady: boolean;
  /** The `performance.now` time at which the status was last received. */
  confirmedAt: number;
}

/** The last known status. The next chat starts with it, instead of showing that the runtime is starting. */
let lastLocalRuntimeSnapshot: LastSnapshot | null = null;

/**
 * The `performance.now` time at which each agent runtime became unavailable. It is kept when the user opens another
 * chat, so that the waiting time doesn't start again.
 */
const missingSince = new WeakMap<LocalRuntime, number>();

export type LocalRuntimeView = Omit<ReadinessFacts, 'sessionId' | 'retry'>;

export interface LocalRuntimeConnection {
  getSnapshot(): LocalRuntimeView;
  subscribe(listener: () => void): () => void;
  retry(): Promise<void>;
}

export function createLocalRuntimeConnection(
  bridge: LocalRuntime | undefined,
  sessionId: string | null,
): LocalRuntimeConnection {
  const last = lastLocalRuntimeSnapshot;
  const isOwn = last !== null && last.bridge === bridge && last.sessionId === sessionId;
  // A status that is 3000 ms old is used, one that is 6000 ms old is not, and exactly 5000 ms
  // still counts.
  const isTrusted = isOwn && performance.now() - last.confirmedAt <= STATUS_VALID_MS;
  let wasReady = isTrusted && last.wasReady;
  const initial = initialLocalRuntimeStatus(sessionId);
  const known = bridge ? initial : applyRuntimeEvent(initial, sessionId, { type: 'no-bridge' });
  const view = createSnapshotStore<LocalRuntimeView>(
    {
      status: isTrusted ? last.status : known,
      isOnline: navigator.onLine,
      isRetrying: false,
      waitedMs: 0,
    },
    bridge && (() => follow(bridge)),
  );
  /**
   * Counts the status events from the main process. If the count has changed when a response arrives, the response is
   * outdated.
   */
  let reportCount = 0;
  let isRefreshing = false;
  /** Identifies the current subscription, so that responses from an earlier one can be ignored. */
  let subscription: object | null = null;
  let notice: ReturnType<typeof setTimeout> | undefined;

  const change = (next: Partial<LocalRuntimeView>) =>
    view.publish((current) => withChanges(current, next));

  function show(status: LocalRuntimeStatus): void {
    if (!isSameJson(view.getSnapshot().status, status)) change({ status });
    // Runs even if the status is unchanged, because the waiting time has moved on.
    countWait();
  }

  // Publishes the longest delay that has passed, not the exact time, so the view changes only at
  // these steps. For example, with delays of 500 and 3000 and 1200 ms waited, waitedMs becomes 500
  // and the timer is set to 1800 ms.
  function countWait(): void {
    clearTimeout(notice);
    if (!bridge) return;
    const { status } = view.getSnapshot();
    const isComplete = status.status === 'connected' && !status.missing;
    if (isComplete) missingSince.delete(bridge);
    else if (!missingSince.has(bridge)) missingSince.set(bridge, performance.now());
    const waited = performance.now() - (missingSince.get(bridge) ?? performance.now());
    change({ waitedMs: NOTICE_DELAYS_MS.findLast((wait) => wait <= waited) ?? 0 });
    const next = NOTICE_DELAYS_MS.find((wait) => wait > waited);
    // Rounded up, so that a fraction of a millisecond can't make the timer fire just before the
    // delay is reached.
    if (!isComplete && next) notice = setTimeout(countWait, Math.ceil(next - waited));
  }

  function applyNews(event: RuntimeEvent): void {
    const status = applyRuntimeEvent(view.getSnapshot().status, sessionId, event);
    show(status);
    const snapshot = lastLocalRuntimeSnapshot;
    if (snapshot && snapshot.bridge === bridge && snapshot.sessionId === sessionId) {
      // Keeps confirmedAt, because an event is not a full status. The age is still counted from
      // the last status received.
      lastLocalRuntimeSnapshot = { ...snapshot, status };
    }
  }

  function applyStatus(from: LocalRuntime, backend: BackendStatus): void {
    // Uses wasReady as it was before this status. The next line can set it but never resets it, so
    // later statuses know that the runtime has been ready.
    const status = deriveLocalRuntimeStatus(sessionId, backend, wasReady);
    wasReady ||= status.status === 'connected' || backend.runtimeLastReadyAt !== null;
    show(status);
    const confirmedAt = performance.now();
    lastLocalRuntimeSnapshot = { bridge: from, sessionId, status, wasReady, confirmedAt };
  }

  async function refresh(from: LocalRuntime): Promise<void> {
    // Requests don't overlap. A skipped one isn't queued, and while the runtime is not fully
    // connected, the poll asks again.
    if (isRefreshing) return;
    isRefreshing = true;
    const before = { heard: reportCount, following: subscription };
    // For example, if a request starts at count 4 and a lost event raises it to 5, the response is
    // dropped, and so is a failure.
    const isCurrent = () => before.heard === reportCount && before.following === subscription;
    try {
      const backend = await from.getStatus();
      if (isCurrent()) applyStatus(from, backend);
    } catch {
      if (isCurrent()) applyNews({ type: 'status-unknown' });
    } finally {
      isRefreshing = false;
    }
  }

  function follow(from: LocalRuntime): () => void {
    subscription = {};
    const lastSeenAt = lastLocalRuntimeSnapshot?.confirmedAt ?? 0;
    // Has to come before countWait below, which would otherwise count the time in which no chat
    // was open as part of the outage.
    if (performance.now() - lastSeenAt > STATUS_VALID_MS) missingSince.delete(from);
    const handleNews = (event: RuntimeEvent) => () => {
      reportCount++;
      applyNews(event);
    };
    const requestStatus = () => void refresh(from);
    const onLine = () => {
      change({ isOnline: navigator.onLine });
      if (navigator.onLine) requestStatus();
    };
    const subscriptions = [
      from.onDisconnect(handleNews({ type: 'lost' })),
      from.onReconnecting(handleNews({ type: 'lost' })),
      from.onRuntimeAvailability((backend) => {
        reportCount++;
        applyStatus(from, backend);
      }),
      from.onReconnected(requestStatus),
      from.onReady(requestStatus),
    ];
    window.addEventListener('online', onLine);
    window.addEventListener('offline', onLine);
    const polls = setInterval(() => {
      const { status } = view.getSnapshot();
      // A connected runtime with nothing missing isn't polled, and its changes arrive as events.
      if (status.status !== 'connected' || status.missing) requestStatus();
    }, REFRESH_MS);
    countWait();
    // The network may have changed since the view was created or last followed, when no listener
    // was there to notice it.
    change({ isOnline: navigator.onLine });
    requestStatus();
    return () => {
      // Makes isCurrent false for a request that is still running. The start of an outage is left
      // in missingSince for the next chat.
      subscription = null;
      for (const stop of subscriptions) stop();
      window.removeEventListener('online', onLine);
      window.removeEventListener('offline', onLine);
      clearInterval(polls);
      clearTimeout(notice);
    };
  }

  return {
    getSnapshot: view.getSnapshot,
    subscribe: view.subscribe,
    async retry() {
      if (!bridge?.sidecar || view.getSnapshot().isRetrying || !navigator.onLine) return;
      change({ isRetrying: true });
      // Ignores errors, because the next status tells whether the recovery has succeeded.
      await bridge.sidecar.recoverRuntime().catch(() => {});
      // If the chat was closed during the recovery, no status is requested, because nothing
      // follows the view.
      if (subscription) {
        // Gives up if the status can't be read in time, so that the user can try again.
        await withDeadline(() => refresh(bridge), RETRY_TIMEOUT_MS, 'No answer').catch(() => {});
      }
      change({ isRetrying: false });
    },
  };
}
