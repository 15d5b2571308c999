import { isRefusedOperation, type RepositoryFailure, unknownWrite } from './repository-failure';

export interface ConfirmedWrite<Answer, Seen> {
  write: () => Promise<Answer>;
  /**
   * Reads the current state from the provider. `answer` is undefined if the write was refused or its response was
   * lost.
   */
  readBack: (answer: Answer | undefined) => Promise<Seen>;
  isDone: (seen: Seen) => boolean;
  /**
   * Returns the error for a write that the provider has refused, based on the current state. Without this function,
   * the provider's own refusal is thrown.
   */
  explain?: (refusal: RepositoryFailure, seen: Seen) => RepositoryFailure;
}

/**
 * Writes once, then reads the result back and compares it. So a write whose response was lost is neither repeated nor
 * reported as failed, and a write without a visible effect isn't reported as successful.
 */
export async function writeAndConfirm<Answer, Seen>({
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
    if (isRefusedOperation(error)) refusal = error;
  }
  if (refusal && !explain) throw refusal;
  const seen = await readBack(answer).catch(() => {
    throw unknownWrite();
  });
  if (isDone(seen)) return seen;
  throw refusal && explain ? explain(refusal, seen) : unknownWrite();
}
