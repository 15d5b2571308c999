import { getErrorMessage } from '../../../../base/common/message-of';

/** Runs one write at a time. All changes during a write are saved together by the next one. */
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
      console.warn('[browser-workspace] The tabs could not be saved:', getErrorMessage(error));
    });
  }

  /** Waits until everything that was scheduled has been written. Throws an error if the last write failed. */
  flush = (): Promise<void> => this.last;
}
