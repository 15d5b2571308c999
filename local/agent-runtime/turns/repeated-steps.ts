const MOST_REPETITIONS = 20;

/**
 * The error that ends a turn if the model keeps repeating the same step. Otherwise, the user would pay for it forever.
 */
export class RepeatedStepError extends Error {
  constructor(readonly tools: string[]) {
    super(`The same call returned the same result ${MOST_REPETITIONS} times: ${tools.join(', ')}.`);
  }
}

export interface CompletedCall {
  name: string;
  input: unknown;
  output: unknown;
  /** Whether the call only checked on something that is still running, such as a background task. */
  isWaiting: boolean;
}

/** Counts how often in a row the same calls have returned the same results, and throws an error after 20 times. */
export class RepeatedStepCounter {
  #last = '';
  #count = 0;

  note(calls: readonly CompletedCall[]): void {
    const step = calls.some(({ isWaiting }) => isWaiting) ? '' : JSON.stringify(calls);
    this.#count = step && step === this.#last ? this.#count + 1 : 1;
    this.#last = step;
    if (this.#count >= MOST_REPETITIONS) throw new RepeatedStepError(calls.map(({ name }) => name));
  }
}
