export const PATIENCE_MS = 10_000;

/** Notices when a page answers nothing any more, as one that loops. Does nothing while nobody asks it anything. */
export class PageSilence {
  isStuck = false;
  private open = 0;
  private alarm: NodeJS.Timeout | undefined;

  constructor(
    /** The page has a reason to say nothing, such as a question to its user. */
    private readonly isExcused: () => boolean,
    private readonly onChange: (isStuck: boolean) => void,
  ) {}

  /** For questions to which a page that works answers at once. */
  async heed<Answer>(answer: Promise<Answer>): Promise<Answer> {
    this.open++;
    this.alarm ??= this.setAlarm();
    try {
      return await answer;
    } finally {
      this.open--;
      this.end();
      if (this.open > 0) this.alarm = this.setAlarm();
    }
  }

  /** It has answered, or another page has taken its place. */
  end(): void {
    clearTimeout(this.alarm);
    this.alarm = undefined;
    this.note(false);
  }

  private setAlarm(): NodeJS.Timeout {
    return setTimeout(() => {
      this.alarm = undefined;
      if (!this.isExcused()) this.note(true);
    }, PATIENCE_MS).unref();
  }

  private note(isStuck: boolean): void {
    if (isStuck === this.isStuck) return;
    this.isStuck = isStuck;
    this.onChange(isStuck);
  }
}
