import { withDeadline } from '../../../../base/common/deadline';
import type { BackendStatus } from '../../../shared/channels/backend';
import type { LocalRuntime } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';
import { isSameJson } from '../actor/same-json';
import { withChanges } from '../actor/with-changes';
import {
  type ReadinessFacts,
  TOO_LONG_MS,
  WORTH_A_REASON_MS,
  WORTH_A_WORD_MS,
} from './local-runtime-readiness';
import {
  afterRuntimeNews,
  deriveLocalRuntimeStatus,
  initialLocalRuntimeStatus,
  type LocalRuntimeStatus,
  type RuntimeNews,
} from './local-runtime-status';

const TRUSTED_MS = 5000;
const REFRESH_MS = 1000;
const RETRY_ANSWER_MS = 5000;
const WAITS_MS = [WORTH_A_WORD_MS, WORTH_A_REASON_MS, TOO_LONG_MS];

interface LastSnapshot {
  bridge: LocalRuntime;
  sessionId: string | null;
  status: LocalRuntimeStatus;
  wasReady: boolean;
  /** A reading of `performance.now`. */
  confirmedAt: number;
}

/** Outlives the chats, so that changing between them does not flash "starting". */
let lastLocalRuntimeSnapshot: LastSnapshot | null = null;

/** Since when agents lack something, by the same clock; the user waits on in the next chat. */
const missingSince = new WeakMap<LocalRuntime, number>();

export type LocalRuntimeView = Omit<ReadinessFacts, 'sessionId' | 'retry'>;

export interface LocalRuntimeConnection {
  getSnapshot(): LocalRuntimeView;
  /** Follows the main process for as long as somebody listens. */
  subscribe(listener: () => void): () => void;
  retry(): Promise<void>;
}

/** Follows the agent runtime in one of its sessions. */
export function createLocalRuntimeConnection(
  bridge: LocalRuntime | undefined,
  sessionId: string | null,
): LocalRuntimeConnection {
  const last = lastLocalRuntimeSnapshot;
  const isOwn = last !== null && last.bridge === bridge && last.sessionId === sessionId;
  const isTrusted = isOwn && performance.now() - last.confirmedAt <= TRUSTED_MS;
  let wasReady = isTrusted && last.wasReady;
  const initial = initialLocalRuntimeStatus(sessionId);
  const known = bridge ? initial : afterRuntimeNews(initial, sessionId, { type: 'no-bridge' });
  const view = createSnapshotStore<LocalRuntimeView>(
    {
      status: isTrusted ? last.status : known,
      isOnline: navigator.onLine,
      isRetrying: false,
      waitedMs: 0,
    },
    bridge && (() => follow(bridge)),
  );
  /** Counts what was heard: an answer that was asked for before is stale. */
  let heard = 0;
  let isRefreshing = false;
  /** Each time of being followed has its own; answers of an earlier one are dropped. */
  let following: object | null = null;
  let notice: ReturnType<typeof setTimeout> | undefined;

  const change = (next: Partial<LocalRuntimeView>) =>
    view.publish((current) => withChanges(current, next));

  function show(status: LocalRuntimeStatus): void {
    if (!isSameJson(view.getSnapshot().status, status)) change({ status });
    countWait();
  }

  function countWait(): void {
    clearTimeout(notice);
    if (!bridge) return;
    const { status } = view.getSnapshot();
    const isWhole = status.status === 'connected' && !status.missing;
    if (isWhole) missingSince.delete(bridge);
    else if (!missingSince.has(bridge)) missingSince.set(bridge, performance.now());
    const waited = performance.now() - (missingSince.get(bridge) ?? performance.now());
    change({ waitedMs: WAITS_MS.findLast((wait) => wait <= waited) ?? 0 });
    const next = WAITS_MS.find((wait) => wait > waited);
    if (!isWhole && next) notice = setTimeout(countWait, Math.ceil(next - waited));
  }

  function tell(news: RuntimeNews): void {
    const status = afterRuntimeNews(view.getSnapshot().status, sessionId, news);
    show(status);
    const held = lastLocalRuntimeSnapshot;
    if (held && held.bridge === bridge && held.sessionId === sessionId) {
      lastLocalRuntimeSnapshot = { ...held, status };
    }
  }

  function confirm(from: LocalRuntime, backend: BackendStatus): void {
    const status = deriveLocalRuntimeStatus(sessionId, backend, wasReady);
    wasReady ||= status.status === 'connected' || backend.runtimeLastReadyAt !== null;
    show(status);
    const confirmedAt = performance.now();
    lastLocalRuntimeSnapshot = { bridge: from, sessionId, status, wasReady, confirmedAt };
  }

  async function refresh(from: LocalRuntime): Promise<void> {
    if (isRefreshing) return;
    isRefreshing = true;
    const asked = { heard, following };
    const isCurrent = () => asked.heard === heard && asked.following === following;
    try {
      const backend = await from.getStatus();
      if (isCurrent()) confirm(from, backend);
    } catch {
      if (isCurrent()) tell({ type: 'status-unknown' });
    } finally {
      isRefreshing = false;
    }
  }

  function follow(from: LocalRuntime): () => void {
    following = {};
    // Nobody has waited while no chat was open, as after a sign-out.
    const lastSeenAt = lastLocalRuntimeSnapshot?.confirmedAt ?? 0;
    if (performance.now() - lastSeenAt > TRUSTED_MS) missingSince.delete(from);
    const hear = (news: RuntimeNews) => () => {
      heard++;
      tell(news);
    };
    const ask = () => void refresh(from);
    const onLine = () => {
      change({ isOnline: navigator.onLine });
      if (navigator.onLine) ask();
    };
    const subscriptions = [
      from.onDisconnect(hear({ type: 'lost' })),
      from.onReconnecting(hear({ type: 'lost' })),
      from.onRuntimeAvailability((backend) => {
        heard++;
        confirm(from, backend);
      }),
      from.onReconnected(ask),
      from.onReady(ask),
    ];
    window.addEventListener('online', onLine);
    window.addEventListener('offline', onLine);
    const polls = setInterval(() => {
      const { status } = view.getSnapshot();
      if (status.status !== 'connected' || status.missing) ask();
    }, REFRESH_MS);
    countWait();
    change({ isOnline: navigator.onLine });
    ask();
    return () => {
      following = null;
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
      // What comes of it, the next status says.
      await bridge.sidecar.recoverRuntime().catch(() => {});
      if (following) {
        // Without an answer the user can try once more.
        await withDeadline(() => refresh(bridge), RETRY_ANSWER_MS, 'No answer').catch(() => {});
      }
      change({ isRetrying: false });
    },
  };
}
