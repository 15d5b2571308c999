/**
 * An operation that runs only once at a time, and whose result all callers share. A forced call never gets the result
 * of a run that had already started: one more run follows, which all forced calls share.
 */
export class ForcedSingleFlight<Result> {
  private pending: { result: Promise<Result>; isFresh: () => boolean } | null = null;

  /**
   * With `sharesForced`, a forced call may also share a forced run that has already started. This is useful if the
   * result stays valid for a while.
   */
  constructor(private readonly sharesForced = false) {}

  /** Returns the result of the current run, or null if there is none. Never starts a run. */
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

/** Operations that run only once at a time for each key. All callers share the result of the current run. */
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

const SHARING_PERIOD_MS = 10;

/**
 * Operations that callers share if they ask for the same key at nearly the same time. The operation starts a moment
 * after the first call, so that no caller gets a result that is older than its call.
 */
export class SharedRequests<Result> {
  private readonly open = new Map<string, Promise<Result>>();

  ask(key: string, start: () => Promise<Result>): Promise<Result> {
    const asked = this.open.get(key);
    if (asked) return asked;
    const answer = new Promise((resolve) => setTimeout(resolve, SHARING_PERIOD_MS)).then(() => {
      this.open.delete(key);
      return start();
    });
    this.open.set(key, answer);
    return answer;
  }
}
