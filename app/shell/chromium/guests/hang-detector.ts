export const HANG_TIMEOUT_MS = 10_000;

/**
 * Detects that a page no longer responds, for example because a script runs in an endless loop. Does nothing while no
 * response is expected.
 */
export class HangDetector {
  isStuck = false;
  private open = 0;
  private alarm: NodeJS.Timeout | undefined;

  constructor(
    /**
     * Returns whether it is normal that the page doesn't respond at the moment, for example because it shows a dialog.
     */
    private readonly isExcused: () => boolean,
    private readonly onChange: (isStuck: boolean) => void,
  ) {}

  /** Waits for the response to a request, and reports that the page is stuck if this takes too long. */
  async heed<Answer>(response: Promise<Answer>): Promise<Answer> {
    this.open++;
    this.alarm ??= this.setAlarm();
    try {
      return await response;
    } finally {
      this.open--;
      this.end();
      if (this.open > 0) this.alarm = this.setAlarm();
    }
  }

  /**
   * Stops the timer, and reports that the page isn't stuck. Must also be called when a new document has loaded, because
   * the old one may never respond.
   */
  end(): void {
    clearTimeout(this.alarm);
    this.alarm = undefined;
    this.note(false);
  }

  private setAlarm(): NodeJS.Timeout {
    return setTimeout(() => {
      this.alarm = undefined;
      if (!this.isExcused()) this.note(true);
    }, HANG_TIMEOUT_MS).unref();
  }

  private note(isStuck: boolean): void {
    if (isStuck === this.isStuck) return;
    this.isStuck = isStuck;
    this.onChange(isStuck);
  }
}
