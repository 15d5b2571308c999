/*
 * Runs the projection syncs that a thread asks for and hands the results back to it. `follow`
 * takes the current request and starts it at once or after a delay; `run` loads the projection and
 * reports the answer or the failure. Two flags carry over between runs: whether the last answer
 * was behind its target, and whether the page has resubscribed.
 */
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ProjectionSyncRequest } from '../actor/actor-state';
import type { ConversationThread } from './conversation-thread';
import { type createNewestTurnsLoader, loadActorProjectionForCommands } from './latest-projection';

const DEBOUNCE_MS = 400;
const MAX_WAIT_MS = 1500;

interface SyncOptions {
  conversationId: string;
  thread: ConversationThread;
  readLatest: ReturnType<typeof createNewestTurnsLoader>;
  ending: AbortSignal;
  onAnswer(projection: ActorProjection): void;
  onFailure(error: unknown, wasDegraded: boolean): void;
}

export class SyncRequests {
  private request: ProjectionSyncRequest | null = null;
  /**
   * The ID of the last run that started. It keeps a new request object with the same ID from
   * loading again.
   */
  private startedId: number | null = null;
  private firstSeen = { id: 0, at: 0 };
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isServiceBehind = false;
  private isResubscribed = false;

  constructor(private readonly options: SyncOptions) {
    // This stops only a waiting timer. A run in progress checks `ending` itself after its load.
    options.ending.addEventListener('abort', () => clearTimeout(this.timer));
  }

  /** Records that the page has subscribed to the realtime channel again, and may have missed events. */
  noteResubscription(): void {
    this.isResubscribed = true;
  }

  follow(request: ProjectionSyncRequest | null): void {
    if (request === this.request) return;
    this.request = request;
    clearTimeout(this.timer);
    // Forgetting the ID lets a later request start even if it has the same one.
    if (!request) this.startedId = null;
    if (!request || request.id === this.startedId) return;
    const delay = this.getDelay(request);
    if (delay === null) void this.run(request);
    else this.timer = setTimeout(() => void this.run(request), delay);
  }

  private getDelay({ id, debounce }: ProjectionSyncRequest): number | null {
    // If the last answer was behind its target, an immediate retry would probably be too, so the
    // request waits.
    if (!debounce) return this.isServiceBehind ? DEBOUNCE_MS : null;
    const now = Date.now();
    if (this.firstSeen.id !== id) this.firstSeen = { id, at: now };
    // Each change restarts the wait of 400 ms, but it ends 1500 ms after the ID was first seen.
    // For a request first seen at 0, a change at 1300 waits 200 ms and one at 1600 waits 0.
    return Math.max(0, Math.min(DEBOUNCE_MS, this.firstSeen.at + MAX_WAIT_MS - now));
  }

  private async run(request: ProjectionSyncRequest): Promise<void> {
    const { thread, conversationId, ending } = this.options;
    const { id, targetRevision, commandIds, forceFresh } = request;
    this.startedId = id;
    // Must be read before the reset below, which makes a resubscription count for one run only.
    const retryUnversioned = forceFresh && targetRevision === null && this.isResubscribed;
    this.isResubscribed = false;
    const wasDegraded = thread.readState().degraded !== null;
    try {
      const projection =
        commandIds && targetRevision !== null
          ? await loadActorProjectionForCommands(conversationId, commandIds, targetRevision, ending)
          : await this.options.readLatest(forceFresh);
      if (ending.aborted) return;
      // Without a target the comparison is with 0, so the service doesn't count as behind.
      this.isServiceBehind = projection.control.revision < (targetRevision ?? 0);
      this.options.onAnswer(projection);
      thread.applyProjectionSync(id, projection);
    } catch (error) {
      if (ending.aborted) return;
      console.warn('[useConversationLoader] Failed to synchronize actor projection:', error);
      thread.failProjectionSync(id, targetRevision, retryUnversioned);
      // The new request names no commands, so its run uses `readLatest` instead of the load that
      // has just failed.
      if (commandIds) {
        thread.requestProjectionSync({
          targetRevision,
          forceFresh: true,
          debounce: true,
        });
      }
      this.options.onFailure(error, wasDegraded);
    }
  }
}
