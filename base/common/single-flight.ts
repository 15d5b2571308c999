/**
 * One operation at a time, which all callers share. A forced caller never gets the result of a run
 * that had begun before it asked: one more run follows, for all forced callers together.
 */
export class ForcedSingleFlight<Result> {
  private pending: { result: Promise<Result>; isFresh: () => boolean } | null = null;

  /** Where forced runs renew what lasts for a while, one that has begun is good for all who force it. */
  constructor(private readonly sharesForced = false) {}

  /** The operation under way, if there is one; joining it starts nothing. */
  current(): Promise<Result> | null {
    return this.pending?.result ?? null;
  }

  run(force: boolean, start: () => Promise<Result>): Promise<Result> {
    const before = this.pending;
    if (before && (!force || before.isFresh())) return before.result;

    let hasBegun = false;
    const begin = () => {
      hasBegun = true;
      return start();
    };
    const result = before ? before.result.then(begin, begin) : begin();
    const flight = { result, isFresh: () => !hasBegun || (force && this.sharesForced) };
    this.pending = flight;
    const clear = () => {
      if (this.pending === flight) this.pending = null;
    };
    result.then(clear, clear);
    return result;
  }
}

/** For each key one operation at a time, which all share who ask for it meanwhile. */
export class SharedFlights<Result> {
  private readonly flights = new Map<string, Promise<Result>>();

  isUnderWay(key: string): boolean {
    return this.flights.has(key);
  }

  run(key: string, start: () => Promise<Result>): Promise<Result> {
    const underWay = this.flights.get(key);
    if (underWay) return underWay;
    const flight = start().finally(() => this.flights.delete(key));
    this.flights.set(key, flight);
    return flight;
  }
}

const MOMENT_MS = 10;

/**
 * For each key one operation for all who ask in the same moment. It begins only then, so that nobody gets
 * an answer that is older than the question.
 */
export class SharedQuestions<Result> {
  private readonly open = new Map<string, Promise<Result>>();

  ask(key: string, start: () => Promise<Result>): Promise<Result> {
    const asked = this.open.get(key);
    if (asked) return asked;
    const answer = new Promise((resolve) => setTimeout(resolve, MOMENT_MS)).then(() => {
      this.open.delete(key);
      return start();
    });
    this.open.set(key, answer);
    return answer;
  }
}
