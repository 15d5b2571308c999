const MOST_REPETITIONS = 20;

/** The model goes round in circles: it would pay for the same step for ever. */
export class RepeatedStepError extends Error {
  constructor(readonly tools: string[]) {
    super(`The same call brought the same result ${MOST_REPETITIONS} times: ${tools.join(', ')}.`);
  }
}

export interface CompletedCall {
  name: string;
  input: unknown;
  output: unknown;
  /** It waited for something that goes on by itself. */
  isWaiting: boolean;
}

/** Counts how often the same calls have brought the same results in a row. */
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
