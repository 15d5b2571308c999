import { TurnPreparationCancelledError } from './submission-error';

/** The preparation of a turn, during which the user can still stop it. */
export class CancelablePreparation {
  private readonly stop = new AbortController();
  private readonly stopped = new Promise<never>((_, reject) => {
    this.stop.signal.addEventListener('abort', () => reject(new TurnPreparationCancelledError()));
  });

  constructor(readonly commandId: string) {
    this.stopped.catch(() => {});
  }

  isCancelled = (): boolean => this.stop.signal.aborted;

  cancel(): void {
    this.stop.abort();
  }

  /** Waits for a step of the turn's preparation. Rejects as soon as the user stops the turn. */
  during = <Result>(step: Promise<Result>): Promise<Result> => Promise.race([step, this.stopped]);
}
