const RETRY_MS = 5000;

interface Problems {
  load: string | null;
  sync: string | null;
  /** Whether the page shows an outdated state because a request has failed. */
  isBehind: boolean;
}

const NONE: Problems = { load: null, sync: null, isBehind: false };

/**
 * Stores the errors from loading a conversation. As long as there are errors, loading is repeated at regular intervals.
 */
export class LoadProblems {
  private facts = NONE;
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly tryAgain: () => void,
    private readonly onChange: (error: string | null) => void,
  ) {}

  get hasAny(): boolean {
    return this.facts !== NONE;
  }

  update(change: Partial<Problems>): void {
    const facts = { ...this.facts, ...change };
    if (facts.load === null && facts.sync === null && !facts.isBehind) {
      this.end();
      return;
    }
    if (!this.hasAny) {
      this.timer = setInterval(this.tryAgain, RETRY_MS);
      window.addEventListener('online', this.tryAgain);
    }
    this.facts = facts;
    this.onChange(facts.load ?? facts.sync);
  }

  end = (): void => {
    if (!this.hasAny) return;
    clearInterval(this.timer);
    window.removeEventListener('online', this.tryAgain);
    this.facts = NONE;
    this.onChange(null);
  };
}
