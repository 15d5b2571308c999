import { TurnPreparationCancelledError } from './submission-error';

/** The time in which a prompt can still be taken back without a trace. */
export class TurnPreparation {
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

  /** Waits for a step, but no longer than the user does. */
  during = <Result>(step: Promise<Result>): Promise<Result> => Promise.race([step, this.stopped]);
}
