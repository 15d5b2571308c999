/** Git did not come to its own end: what it was asked stays open. */
export class GitUnanswered extends Error {
  override readonly name = 'GitUnanswered';
}

/**
 * Stands in where git has nothing to tell, such as of a setting that nobody has made. Whoever got no answer
 * hears of that: nobody may go on as if it had been no.
 */
export const ifNothing =
  <Value>(value: Value) =>
  (error: unknown): Value => {
    if (error instanceof GitUnanswered) throw error;
    return value;
  };

/** Whether git agrees, which it says by its exit code alone. */
export const isAgreed = (answer: Promise<unknown>): Promise<boolean> =>
  answer.then(() => true, ifNothing(false));
