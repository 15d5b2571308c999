/*
 * Keeps the thread of one open conversation up to date by combining cached history, realtime
 * frames and requests to the cloud service. The constructor shows cached history at once or starts
 * the first load. Later signals don't fetch anything directly: they leave a sync demand in the
 * thread, and the thread subscription passes that demand to `SyncRequests`, which reads the
 * changes. Failures go to `LoadProblems`, which reports the error and calls `retry`. One abort
 * signal ends the requests on closing and also marks the loader as closed, so late results are
 * dropped.
 */
import { CleanUps } from '../../../../base/common/clean-ups';
import type { ActorControl, ActorProjection } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { logProjectionApplication } from '../../services/realtime/steering-log';
import type { ConversationActorState } from '../actor/actor-state';
import type { ConversationWriteToken } from '../records/conversation-metadata';
import type { ConversationBootstrapCache, ProjectionSignal } from './chat-thread';
import type { ConversationThread } from './conversation-thread';
import { createNewestTurnsLoader } from './latest-projection';
import { LoadProblems } from './load-problems';
import { OlderTurns } from './older-turns';
import { SyncRequests } from './sync-requests';

/**
 * Shown when a sync fails while the thread is in conflict, except after a 409 response.
 */
const INCONSISTENT =
  'Conversation state became inconsistent and could not be refreshed. Reopen the conversation and try again.';
/**
 * After these signals, changes may have been missed, so the sync is forced and isn't debounced.
 * The wide type lets `includes` accept any reason, while `satisfies` still checks the entries.
 */
const RESUBSCRIPTIONS: readonly string[] = [
  'subscription_started',
  'stream_recovered',
  'subscription_replaced',
] satisfies ProjectionSignal['reason'][];

export interface LoaderStatus {
  isLoading: boolean;
  isLoadingOlder: boolean;
  error: string | null;
}

export interface LoaderOptions {
  conversationId: string;
  thread: ConversationThread;
  cache: ConversationBootstrapCache;
  onProjection(projection: ActorProjection, source: 'live' | 'history'): void;
  onStatus(change: Partial<LoaderStatus>): void;
}

/** Loads an open conversation, and keeps its thread in sync with the cloud service. */
export class ConversationLoader {
  private readonly closing = new AbortController();
  private readonly cleanUps = new CleanUps();
  private readonly trouble: LoadProblems;
  private readonly readLatest: ReturnType<typeof createNewestTurnsLoader>;
  private readonly sync: SyncRequests;
  private readonly older: OlderTurns;

  /**
   * Becomes true through cached history, a successful load or an accepted recovery. Until then,
   * `retry` repeats the first load.
   */
  private isHistoryLoaded: boolean;
  private hasSubscribedMeanwhile = false;
  /**
   * Decides whether frames are reported as `live`. Unlike `isHistoryLoaded`, it also starts as
   * true if the thread already holds commands but the cache has no history.
   */
  private isLive: boolean;
  private acceptedRecoveries: number;
  /**
   * The recovery generation that the cache last accepted, whereas `acceptedRecoveries` is the one
   * last seen in the thread.
   */
  private publishedRecoveries = 0;
  /**
   * Conflicts for which a refresh was already requested. Without this set, each thread change
   * during the same conflict would request another one.
   */
  private readonly handledConflicts = new Set<string>();
  /**
   * The keys are compared by identity, so an arrival time is found only if the rendered state
   * holds the very `control` object that was received. Weak keys let controls that were never
   * rendered be collected.
   */
  private readonly receivedAt = new WeakMap<ActorControl, number>();

  constructor(private readonly options: LoaderOptions) {
    const { conversationId, thread, cache, onProjection, onStatus } = options;
    const { signal } = this.closing;
    const bootstrap = cache.get(conversationId);
    if (thread.readState().conversationId !== conversationId) thread.reset(conversationId);
    // Cached history is applied only if the thread has no control record yet, so it can't compete
    // with a state that the thread already holds. This must happen before the state is read below.
    if (bootstrap && !thread.readState().control) this.applyHistory(bootstrap.projection);
    const state = thread.readState();
    this.isHistoryLoaded = bootstrap !== null;
    this.isLive = bootstrap !== null || state.commandsById.size > 0;
    this.acceptedRecoveries = state.acceptedRecoveryGeneration;

    this.trouble = new LoadProblems(
      () => void this.retry(),
      (error) => onStatus({ error }),
    );
    this.readLatest = createNewestTurnsLoader(conversationId, signal);
    this.sync = new SyncRequests({
      conversationId,
      thread,
      readLatest: this.readLatest,
      ending: signal,
      onAnswer: (projection) => onProjection(projection, 'history'),
      onFailure: (error, wasDegraded) => {
        // A 409 response means that the requested revision is outdated. The loader is still behind
        // and tries again, but this isn't worth an inconsistency message.
        const isOvertaken = (error as { status?: unknown } | null)?.status === 409;
        this.trouble.update({
          isBehind: true,
          ...(wasDegraded && !isOvertaken && { sync: INCONSISTENT }),
        });
      },
    });
    this.older = new OlderTurns({
      conversationId,
      thread,
      ending: signal,
      onPage: (page) => this.applyHistory(page, 'history_page'),
    });
    this.cleanUps.add(this.trouble.end, () => this.closing.abort());
    this.cleanUps.add(thread.subscribe(this.handleThreadChange));

    onStatus({ isLoading: bootstrap === null, isLoadingOlder: false, error: null });
    // The subscription reports later changes only. This call handles a conflict or sync demand
    // that the thread already had.
    this.handleThreadChange();
    if (!bootstrap) void this.load();
  }

  /** Cancels all requests. Results that still arrive are ignored. */
  close = this.cleanUps.run;

  receiveProjection(projection: ActorProjection): void {
    const { conversationId, thread, cache, onProjection } = this.options;
    if (projection.conversation_id !== conversationId) return;
    const { control } = projection;
    // Cached history is outdated once the service has sent a newer state. A projection with
    // revision 0 leaves the cache alone.
    if (control.revision > 0) cache.invalidate(conversationId);
    onProjection(projection, projection.kind === 'frame' && this.isLive ? 'live' : 'history');
    // Stored before the thread changes, so the measured time includes applying the projection.
    // `storeRenderedState` looks it up after rendering.
    this.receivedAt.set(control, performance.now());
    thread.applyProjection(projection);
  }

  /** Handles a signal that the conversation has changed, and requests the changes. */
  receiveSignal(signal: ProjectionSignal): void {
    const { conversationId, thread, cache } = this.options;
    const { reason, revision: targetRevision, prevRevision, commandIds } = signal;
    if (signal.conversationId !== conversationId) return;
    // A sync makes no sense before the first load has finished. `load` checks the flag afterwards
    // and asks which revision is current.
    if (reason === 'subscription_started' && !this.isHistoryLoaded) {
      this.hasSubscribedMeanwhile = true;
      return;
    }
    cache.invalidate(conversationId);
    const isResubscription = RESUBSCRIPTIONS.includes(reason);
    if (isResubscription) this.sync.noteResubscription();

    const currentRevision = thread.readState().control?.revision ?? 0;
    // The announced revision isn't newer than the held one, for example 2 when the thread holds 3,
    // so a plain target would ask for nothing new. A missing target counts as 0 and also ends up
    // here.
    if (reason === 'publication_too_large' && (targetRevision ?? 0) <= currentRevision) {
      thread.requestProjectionSync({ targetRevision, forceFresh: true });
    } else if (prevRevision === currentRevision && commandIds) {
      // The signal directly follows the held revision and names what changed, so these commands
      // are enough. With revision 1 held, `prevRevision` 1 and `commandIds` `['b']`, just `b` is
      // requested.
      thread.requestProjectionSync({ targetRevision, commandIds });
    } else {
      // There is a gap, or the changed commands are unknown. Ordinary signals are debounced so
      // that a burst leads to one request.
      thread.requestProjectionSync({
        targetRevision,
        forceFresh: isResubscription,
        debounce: !isResubscription,
      });
    }
  }

  refresh(): void {
    this.options.thread.requestProjectionSync({ forceFresh: true });
  }

  /**
   * Reads the newest turns directly instead of leaving a sync demand in the thread. A failure is
   * logged and not thrown, so the caller can't tell it from a success.
   */
  async reload(): Promise<void> {
    try {
      this.applyHistory(await this.readLatest(true));
    } catch (error) {
      this.warn('Failed to reload actor projection', error);
    }
  }

  async loadOlder(): Promise<void> {
    const { thread, onStatus } = this.options;
    const { searchWindow, hasMore } = thread.readState();
    // Besides avoiding a second request for the same page, this skips loading while a search
    // window is shown.
    if (this.older.isReading || searchWindow || !hasMore) return;
    onStatus({ isLoadingOlder: true });
    await this.older.readPage();
    if (this.isOpen()) onStatus({ isLoadingOlder: false });
  }

  /** Loads the complete history. Returns false if that fails. */
  loadWhole = (abortSignal: AbortSignal): Promise<boolean> => this.older.readAll(abortSignal);

  /** Stores a state in the cache. The page must call this after rendering that state. */
  storeRenderedState(
    state: ConversationActorState,
    writeToken: ConversationWriteToken | null,
  ): void {
    const { conversationId, cache } = this.options;
    const { control, acceptedRecoveryGeneration } = state;
    if (state.conversationId !== conversationId) return;
    const receivedAt = control && this.receivedAt.get(control);
    if (control && receivedAt) {
      logProjectionApplication('reducer_application', { control }, receivedAt);
      // The same control may be rendered several times, but its timing is logged once.
      this.receivedAt.delete(control);
    }
    if (!writeToken) return;
    // True until the cache accepts a state of the newest recovery. With generation 1 and 0
    // published, the state is authoritative. If `publishState` declines it, the next call tries
    // again with the same flag.
    const authoritative = acceptedRecoveryGeneration > this.publishedRecoveries;
    if (cache.publishState(state, writeToken, { authoritative })) {
      this.publishedRecoveries = acceptedRecoveryGeneration;
    }
  }

  /**
   * Whether the conversation is still open. Check this after each `await`, because the user may have opened another
   * conversation or account.
   */
  private isOpen(): boolean {
    return !this.closing.signal.aborted;
  }

  private async retry(): Promise<void> {
    // Finishes the first load before refreshing. The first load may use the offline copy, but a refresh must get its
    // data from the service.
    if (!this.isHistoryLoaded) await this.load();
    if (this.isHistoryLoaded && !this.trouble.hasAny) return;
    // A demand that is already waiting in the thread will bring the changes, so a second one isn't
    // needed.
    const isRequested = this.options.thread.readState().projectionSync !== null;
    if (this.isOpen() && navigator.onLine && !isRequested) this.refresh();
  }

  private async load(): Promise<void> {
    const { conversationId, cache, onStatus } = this.options;
    try {
      const { projection } = await cache.preload(conversationId);
      // Set before the history is applied, because applying it notifies subscribers. `isLive`
      // follows afterwards, so this history comes before any frame that is reported as live.
      this.isHistoryLoaded = true;
      this.applyHistory(projection);
      this.isLive = true;
      this.trouble.update({ load: null });
      if (this.hasSubscribedMeanwhile) void this.requestMissedChanges();
    } catch (error) {
      if (this.isOpen()) {
        this.trouble.update({ load: getFailureMessage(error, 'Failed to load conversation') });
      }
    }
    if (this.isOpen()) onStatus({ isLoading: false });
  }

  /** Requests the changes that the page may have missed while the conversation was being loaded. */
  private async requestMissedChanges(): Promise<void> {
    const { conversationId, thread } = this.options;
    try {
      const { signal } = this.closing;
      const targetRevision = await cloudApi.getActorProjectionRevision(conversationId, signal);
      if (this.isOpen()) thread.requestProjectionSync({ targetRevision });
    } catch {
      // The revision is unknown now, so the loader marks itself as behind, which leads to a retry.
      if (this.isOpen()) this.trouble.update({ isBehind: true });
    }
  }

  private applyHistory(projection: ActorProjection, source?: 'history_page'): void {
    // Results of requests that outlive the conversation end here, so callers don't have to check
    // before applying history.
    if (!this.isOpen()) return;
    this.options.onProjection(projection, 'history');
    this.options.thread.applyProjection(projection, source);
  }

  private warn(message: string, error: unknown): void {
    if (this.isOpen()) console.warn(`[useConversationLoader] ${message}:`, error);
  }

  /**
   * An arrow function, because the thread calls it as a listener without the loader as `this`.
   */
  private readonly handleThreadChange = (): void => {
    const { conversationId, thread } = this.options;
    const state = thread.readState();
    if (state.conversationId !== conversationId) return;
    // An accepted recovery replaces the need for the first load, even if that load failed, so
    // earlier problems no longer count.
    if (state.acceptedRecoveryGeneration > this.acceptedRecoveries) {
      this.isHistoryLoaded = true;
      this.isLive = true;
      this.trouble.end();
    }
    this.acceptedRecoveries = state.acceptedRecoveryGeneration;
    if (state.degraded === null) {
      this.handledConflicts.clear();
    } else if (!this.handledConflicts.has(state.degraded)) {
      // Must come before the refresh, which changes the thread and so leads back to this listener.
      this.handledConflicts.add(state.degraded);
      this.refresh();
    }
    // Reads the state again, because the refresh above may have added a demand that `state`
    // doesn't contain.
    this.sync.follow(thread.readState().projectionSync);
  };
}
