import {
  isOperationRefusedError,
  type RepositoryFailure,
  unknownWrite,
} from './repository-failure';

export interface ConfirmedWrite<WriteResponse, State> {
  write: () => Promise<WriteResponse>;
  /**
   * Reads the current state from the git host. `answer` is undefined if the write was refused or its response was lost.
   */
  readBack: (answer: WriteResponse | undefined) => Promise<State>;
  isDone: (seen: State) => boolean;
  /**
   * Returns a more specific error if the host has refused the write. If this function isn't set, the host's own error
   * is thrown.
   */
  explainRefusal?: (refusal: RepositoryFailure, seen: State) => RepositoryFailure;
}

/**
 * Sends a write request once, and then reads the current state to find out whether it was successful. This also works
 * if the response was lost.
 */
export async function writeAndConfirm<WriteResponse, State>({
  write,
  readBack,
  isDone,
  explainRefusal,
}: ConfirmedWrite<WriteResponse, State>): Promise<State> {
  let response: WriteResponse | undefined;
  let refusal: RepositoryFailure | undefined;
  try {
    response = await write();
  } catch (error) {
    if (isOperationRefusedError(error)) refusal = error;
  }
  if (refusal && !explainRefusal) throw refusal;
  const state = await readBack(response).catch(() => {
    throw unknownWrite();
  });
  if (isDone(state)) return state;
  if (refusal && explainRefusal) throw explainRefusal(refusal, state);
  throw unknownWrite();
}
