import { messageOf } from '../../../../base/common/message-of';

/**
 * One write at a time, each of the state as it is then: all changes during one write go into the next.
 */
export class SaveQueue {
  private last: Promise<void> = Promise.resolve();
  private isNextScheduled = false;

  constructor(private readonly write: () => Promise<void>) {}

  schedule(): void {
    if (this.isNextScheduled) return;
    this.isNextScheduled = true;
    const writeNext = () => {
      this.isNextScheduled = false;
      return this.write();
    };
    this.last = this.last.then(writeNext, writeNext);
    this.last.catch((error) => {
      console.warn('[browser-workspace] The tabs could not be saved:', messageOf(error));
    });
  }

  /** Everything scheduled so far is written; fails when the newest write failed. */
  flush = (): Promise<void> => this.last;
}
