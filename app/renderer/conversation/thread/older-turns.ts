import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { ConversationActorState } from '../actor/actor-state';
import { getExecutionSequenceNumber } from '../actor/merge-command-record';
import type { ConversationThread } from './conversation-thread';

const MIN_PAGE_LENGTH = 10;
const MAX_PAGE_LENGTH = 200;
const LENGTHEN_BELOW_MS = 15;
/**
 * If loading a page of older turns takes this much longer than the fastest one so far, request fewer turns for the next
 * page.
 */
const SHORTEN_ABOVE_MS = 40;
/**
 * The number of turns to load before the chat is rendered again. Rendering it after each page would take longer than
 * loading.
 */
const TURNS_PER_RENDERING = 400;

interface Turn {
  execution: number | null;
  actor: number | null;
}

const listKnownTurns = ({ commandsById }: ConversationActorState): Turn[] =>
  [...commandsById.values()].map(({ executionSequence, actorSequence }) => ({
    execution: executionSequence,
    actor: actorSequence,
  }));

const listTurnsOfPage = ({ commands }: ActorProjection): Turn[] =>
  commands.map((record) => ({
    execution: getExecutionSequenceNumber(record),
    actor: record.actor_sequence,
  }));

/** Finds the oldest of the given turns. The next page of older turns ends just before it. */
function findOldest(turns: readonly Turn[]) {
  let oldest: { execution: number; actor: number } | null = null;
  for (const { execution, actor } of turns) {
    if (execution === null || actor === null) continue;
    const isOlder =
      !oldest ||
      execution < oldest.execution ||
      (execution === oldest.execution && actor < oldest.actor);
    if (isOlder) oldest = { execution, actor };
  }
  return oldest;
}

interface OlderTurnsOptions {
  conversationId: string;
  thread: Pick<ConversationThread, 'readState'>;
  ending: AbortSignal;
  /** Adds a page of older turns to the thread. */
  onPage(page: ActorProjection): void;
}

/** Loads turns that are older than the oldest one already loaded in a conversation's thread. */
export class OlderTurns {
  private reading: Promise<boolean> | null = null;
  private pageLength = MIN_PAGE_LENGTH;
  private fastestMs = Infinity;

  constructor(private readonly options: OlderTurnsOptions) {}

  get isReading(): boolean {
    return this.reading !== null;
  }

  /** Reads one page of older turns. Returns false if that fails. */
  readPage = (): Promise<boolean> =>
    this.enqueue(() => this.readTurns(MIN_PAGE_LENGTH, MIN_PAGE_LENGTH));

  /** Reads all older turns until `signal` is aborted. Returns false if that fails. */
  readAll = (signal: AbortSignal): Promise<boolean> =>
    this.enqueue(async () => {
      const hasMore = () => this.options.thread.readState().hasMore;
      while (!signal.aborted && hasMore()) {
        const isRead = await this.readTurns(TURNS_PER_RENDERING, undefined, signal);
        if (!isRead) return false;
      }
      return true;
    });

  private enqueue(read: () => Promise<boolean>): Promise<boolean> {
    const turn = (this.reading ?? Promise.resolve())
      .then(read)
      .catch((error: unknown) => {
        const { ending } = this.options;
        if (!ending.aborted) {
          console.warn('[useConversationLoader] Failed to load older commands:', error);
        }
        return false;
      })
      .finally(() => {
        if (this.reading === turn) this.reading = null;
      });
    this.reading = turn;
    return turn;
  }

  /** Loads at least `count` older turns, or all if there are fewer. Adds them to the thread in one step. */
  private async readTurns(
    count: number,
    pageLength?: number,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const { thread, onPage } = this.options;
    const findOldestKnown = () => findOldest(listKnownTurns(thread.readState()));
    const start = findOldestKnown();
    const pages: ActorProjection[] = [];
    let oldest = start;
    let remaining = count;
    try {
      while (oldest && remaining > 0 && !signal?.aborted) {
        const page = await this.readBefore(oldest, pageLength ?? this.pageLength);
        pages.push(page);
        remaining -= page.commands.length;
        oldest = page.has_more ? findOldest(listTurnsOfPage(page)) : null;
      }
    } finally {
      // Only adds the pages if they directly precede the oldest turn in the thread, so that the history has no gap.
      if (findOldestKnown()?.execution === start?.execution) pages.forEach(onPage);
    }
    return findOldestKnown()?.execution !== start?.execution || !thread.readState().hasMore;
  }

  private async readBefore(
    { execution, actor }: { execution: number; actor: number },
    limit: number,
  ) {
    const startedAt = performance.now();
    const page = await cloudApi.getActorConversationProjection(this.options.conversationId, {
      beforeTranscriptSequence: execution,
      beforeActorSequence: actor,
      limit,
      signal: this.options.ending,
    });
    this.adaptLength(performance.now() - startedAt);
    return page;
  }

  private adaptLength(tookMs: number): void {
    this.fastestMs = Math.min(this.fastestMs, tookMs);
    const extra = tookMs - this.fastestMs;
    if (extra < LENGTHEN_BELOW_MS) this.pageLength = Math.min(this.pageLength * 2, MAX_PAGE_LENGTH);
    else if (extra > SHORTEN_ABOVE_MS)
      this.pageLength = Math.max(Math.floor(this.pageLength / 2), MIN_PAGE_LENGTH);
  }
}
