/**
 * Lets concurrent callers share one run of an operation. A forced call doesn't use the result of a run that has already
 * started. It waits for the next run, which it shares with all other forced calls made in the meantime. With
 * `sharesForced`, a forced call also accepts a run that has already started, if that run was forced too.
 */
export class ForcedSingleFlight<Result> {
  private pending: { result: Promise<Result>; isFresh: () => boolean } | null = null;

  constructor(private readonly sharesForced = false) {}

  /** Returns the result of the current run, or null if there is none. Never starts a run. */
  current(): Promise<Result> | null {
    return this.pending?.result ?? null;
  }

  run(force: boolean, start: () => Promise<Result>): Promise<Result> {
    const previousRun = this.pending;
    if (previousRun && (!force || previousRun.isFresh())) return previousRun.result;

    let hasBegun = false;
    const begin = () => {
      hasBegun = true;
      return start();
    };
    const result = previousRun ? previousRun.result.then(begin, begin) : begin();
    const flight = { result, isFresh: () => !hasBegun || (force && this.sharesForced) };
    this.pending = flight;
    const clear = () => {
      if (this.pending === flight) this.pending = null;
    };
    result.then(clear, clear);
    return result;
  }
}

/**
 * Runs at most one operation per key at a time. Further calls of `run` get the result of the operation that is already
 * running.
 */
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
 * Combines requests for the same key that are made within a few milliseconds into one operation. The operation starts
 * after the last of these requests, so that no caller gets an outdated result.
 */
export class SharedRequests<Result> {
  private readonly open = new Map<string, Promise<Result>>();

  ask(key: string, start: () => Promise<Result>): Promise<Result> {
    const openRequest = this.open.get(key);
    if (openRequest) return openRequest;
    const result = new Promise((resolve) => setTimeout(resolve, SHARING_PERIOD_MS)).then(() => {
      this.open.delete(key);
      return start();
    });
    this.open.set(key, result);
    return result;
  }
}
