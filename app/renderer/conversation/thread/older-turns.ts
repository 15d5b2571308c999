import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { ConversationActorState } from '../actor/actor-state';
import { executionSequenceOf } from '../actor/merge-command-record';
import type { ConversationThread } from './conversation-thread';

const PAGE = 10;
const LONGEST_PAGE = 200;
/** How much longer than the fastest page another one may take: less is nothing, more would be felt. */
const EASY_MS = 15;
const HARD_MS = 40;
/** To draw the chat anew takes longer than to read what it shows then. */
const DRAWN_TOGETHER = 400;

interface Turn {
  execution: number | null;
  actor: number | null;
}

const heldTurns = ({ commandsById }: ConversationActorState): Turn[] =>
  [...commandsById.values()].map(({ executionSequence, actorSequence }) => ({
    execution: executionSequence,
    actor: actorSequence,
  }));

const turnsOfPage = ({ commands }: ActorProjection): Turn[] =>
  commands.map((record) => ({
    execution: executionSequenceOf(record),
    actor: record.actor_sequence,
  }));

/** What comes before it is read from there. */
function oldestOf(turns: readonly Turn[]) {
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
  /** Adds them to the thread. */
  onPage(page: ActorProjection): void;
}

/** Reads what a conversation's thread does not have yet, from its oldest turn on. */
export class OlderTurns {
  private reading: Promise<boolean> | null = null;
  private pageLength = PAGE;
  private fastestMs = Infinity;

  constructor(private readonly options: OlderTurnsOptions) {}

  get isReading(): boolean {
    return this.reading !== null;
  }

  /** False when it could not. */
  readPage = (): Promise<boolean> => this.inTurn(() => this.readStretch(PAGE, PAGE));

  /** All there are, unless it is no longer wanted; false when it could not. */
  readAll = (wanted: AbortSignal): Promise<boolean> =>
    this.inTurn(async () => {
      const hasMore = () => this.options.thread.readState().hasMore;
      while (!wanted.aborted && hasMore()) {
        const isRead = await this.readStretch(DRAWN_TOGETHER, undefined, wanted);
        if (!isRead) return false;
      }
      return true;
    });

  private inTurn(read: () => Promise<boolean>): Promise<boolean> {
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

  /** So many turns at least, which are drawn together. */
  private async readStretch(
    count: number,
    pageLength?: number,
    wanted?: AbortSignal,
  ): Promise<boolean> {
    const { thread, onPage } = this.options;
    const held = () => oldestOf(heldTurns(thread.readState()));
    const start = held();
    const pages: ActorProjection[] = [];
    let oldest = start;
    let left = count;
    try {
      while (oldest && left > 0 && !wanted?.aborted) {
        const page = await this.readBefore(oldest, pageLength ?? this.pageLength);
        pages.push(page);
        left -= page.commands.length;
        oldest = page.has_more ? oldestOf(turnsOfPage(page)) : null;
      }
    } finally {
      // What was held may have been let go of meanwhile: nobody knows what would lie between.
      if (held()?.execution === start?.execution) pages.forEach(onPage);
    }
    return held()?.execution !== start?.execution || !thread.readState().hasMore;
  }

  private async readBefore(
    { execution, actor }: { execution: number; actor: number },
    limit: number,
  ) {
    const begun = performance.now();
    const page = await cloudApi.getActorConversationProjection(this.options.conversationId, {
      beforeTranscriptSequence: execution,
      beforeActorSequence: actor,
      limit,
      signal: this.options.ending,
    });
    this.adaptLength(performance.now() - begun);
    return page;
  }

  private adaptLength(tookMs: number): void {
    this.fastestMs = Math.min(this.fastestMs, tookMs);
    const extra = tookMs - this.fastestMs;
    if (extra < EASY_MS) this.pageLength = Math.min(this.pageLength * 2, LONGEST_PAGE);
    else if (extra > HARD_MS) this.pageLength = Math.max(Math.floor(this.pageLength / 2), PAGE);
  }
}
