import type { MessageUnit, OpenTurn, TurnError, TurnReport, TurnStatus } from '../../runtime-link';

/** Enough reports for text that grows before the eyes, fewer when each of them is large. */
const SHORTEST_PAUSE_MS = 150;
const LONGEST_PAUSE_MS = 2_000;
const BYTES_PER_MS = 1_000;

/** Tells the service how a turn stands, and keeps the last word until the service has stored it. */
export class TurnReporter {
  readonly turn: OpenTurn;
  /** The steering messages that the agent has read. */
  readonly steeredBy: string[] = [];
  readonly #send: (report: TurnReport) => boolean;
  readonly #units: () => MessageUnit[];
  #last: TurnReport | null = null;
  #revision = 0;
  #timer: NodeJS.Timeout | undefined;
  #pauseMs = SHORTEST_PAUSE_MS;

  constructor(turn: OpenTurn, units: () => MessageUnit[], send: (report: TurnReport) => boolean) {
    this.turn = turn;
    this.#units = units;
    this.#send = send;
  }

  /** The first report, before anything is done. */
  begin(): void {
    this.#report('streaming', [], null);
  }

  changed(): void {
    if (this.#last && this.#last.status !== 'streaming') return;
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#report('streaming', this.#units(), null);
    }, this.#pauseMs);
  }

  finish(
    status: Exclude<TurnStatus, 'streaming'>,
    units: MessageUnit[],
    error: TurnError | null,
    metadata: Record<string, unknown>,
  ): void {
    clearTimeout(this.#timer);
    this.#report(status, units, error, metadata);
  }

  /** True when nothing is left to tell. */
  stored(revision: number): boolean {
    return this.#last?.status !== 'streaming' && revision >= this.#revision;
  }

  /** After a lost connection nobody knows what arrived. */
  sendLastReportAgain(): void {
    if (this.#last) this.#send(this.#last);
  }

  #report(
    status: TurnStatus,
    units: MessageUnit[],
    error: TurnError | null,
    metadata: Record<string, unknown> = {},
  ): void {
    this.#revision++;
    this.#last = {
      ...this.turn,
      revision: this.#revision,
      status,
      units,
      error,
      metadata,
      steering_command_ids: [...this.steeredBy],
    };
    const size = JSON.stringify(units).length;
    this.#pauseMs = Math.min(Math.max(SHORTEST_PAUSE_MS, size / BYTES_PER_MS), LONGEST_PAUSE_MS);
    this.#send(this.#last);
  }
}
