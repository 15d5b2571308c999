import type { MessageUnit, OpenTurn, TurnError, TurnReport, TurnStatus } from '../../runtime-link';

/** The shortest pause between two reports of a running turn. After large reports, the pause is longer. */
const SHORTEST_PAUSE_MS = 150;
const LONGEST_PAUSE_MS = 2_000;
const BYTES_PER_MS = 1_000;

/** Reports the state of a turn to the cloud service, and keeps the last report until the service has stored it. */
export class TurnReporter {
  readonly turn: OpenTurn;
  /** The IDs of the steering messages that the agent has read. */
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

  /** Reports the start of the turn to the cloud service, before the agent does anything. */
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

  /**
   * Returns whether the cloud service has stored the final report of this turn. `revision` is the revision of the
   * newest report that the service has stored.
   */
  stored(revision: number): boolean {
    return this.#last?.status !== 'streaming' && revision >= this.#revision;
  }

  /** Sends the last report again, because it may have been lost with the connection. */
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
