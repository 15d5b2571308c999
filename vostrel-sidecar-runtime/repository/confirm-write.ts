import { isRefusal, type RepositoryFailure, unknownWrite } from './repository-failure';

export interface ConfirmedWrite<Answer, Seen> {
  write: () => Promise<Answer>;
  /** What the provider has now. The write's own answer is missing when it was lost. */
  readBack: (answer: Answer | undefined) => Promise<Seen>;
  isDone: (seen: Seen) => boolean;
  /**
   * Why a refused write was not done, in the light of what was read back. Without it nothing is read
   * after a refusal.
   */
  explain?: (refusal: RepositoryFailure, seen: Seen) => RepositoryFailure;
}

/**
 * Writes once, reads back and compares. So a write whose answer was lost is neither repeated nor
 * reported as failed, and one that nobody can see is never reported as done.
 */
export async function confirmWrite<Answer, Seen>({
  write,
  readBack,
  isDone,
  explain,
}: ConfirmedWrite<Answer, Seen>): Promise<Seen> {
  let answer: Answer | undefined;
  let refusal: RepositoryFailure | undefined;
  try {
    answer = await write();
  } catch (error) {
    if (isRefusal(error)) refusal = error;
  }
  if (refusal && !explain) throw refusal;
  const seen = await readBack(answer).catch(() => {
    throw unknownWrite();
  });
  if (isDone(seen)) return seen;
  throw refusal && explain ? explain(refusal, seen) : unknownWrite();
}
