import type { BackendStatus } from '../../../shared/channels/backend';
import type { LocalRuntime } from '../../services/platform/main-process';
import { createSnapshotStore } from '../../services/snapshot-store';
import { isSameJson } from '../actor/same-json';
import type { ReadinessFacts } from './local-runtime-readiness';
import {
  afterRuntimeNews,
  deriveLocalRuntimeStatus,
  initialLocalRuntimeStatus,
  type LocalRuntimeStatus,
  type RuntimeNews,
} from './local-runtime-status';

const TRUSTED_MS = 5000;
const REFRESH_MS = 1000;
const NOTICE_DELAY_MS = 500;
const RETRY_FAILED = 'Failed to reconnect to Vostrel';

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
      isReconnectNoticeDue: false,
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
    view.publish((current) => ({ ...current, ...next }));

  function show(status: LocalRuntimeStatus): void {
    const { status: shown } = view.getSnapshot();
    if (isSameJson(shown, status)) return;
    change({ status });
    if (shown.status === status.status) return;
    clearTimeout(notice);
    change({ isReconnectNoticeDue: false });
    if (status.status === 'reconnecting') awaitNotice();
  }

  function awaitNotice(): void {
    notice = setTimeout(() => change({ isReconnectNoticeDue: true }), NOTICE_DELAY_MS);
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
      from.onDisconnect(hear({ type: 'disconnected' })),
      from.onReconnecting(hear({ type: 'reconnecting' })),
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
      if (view.getSnapshot().status.status !== 'connected') ask();
    }, REFRESH_MS);
    if (view.getSnapshot().status.status === 'reconnecting') awaitNotice();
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
      const begunIn = following;
      change({ isRetrying: true });
      tell({ type: 'retrying' });
      const fail = (error: unknown, retryable = true) => {
        const text = typeof error === 'string' && error ? error : RETRY_FAILED;
        if (following === begunIn) tell({ type: 'retry-failed', error: text, retryable });
      };
      try {
        const answer = await bridge.sidecar.recoverRuntime();
        if (!answer.success) fail(answer.error, answer.retryable !== false);
      } catch (error) {
        fail((error as Error | null)?.message);
      }
      change({ isRetrying: false });
      if (following) await refresh(bridge);
    },
  };
}
