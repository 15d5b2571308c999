const RETRY_MS = 5000;

interface Facts {
  load: string | null;
  sync: string | null;
  /** Something could not be read, and nobody else will ask for it. */
  isBehind: boolean;
}

const NONE: Facts = { load: null, sync: null, isBehind: false };

/** What keeps a conversation from being shown as it is; while there is any, it is tried again. */
export class LoadTrouble {
  private facts = NONE;
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly tryAgain: () => void,
    private readonly onChange: (error: string | null) => void,
  ) {}

  get isThere(): boolean {
    return this.facts !== NONE;
  }

  note(change: Partial<Facts>): void {
    const facts = { ...this.facts, ...change };
    if (facts.load === null && facts.sync === null && !facts.isBehind) {
      this.end();
      return;
    }
    if (!this.isThere) {
      this.timer = setInterval(this.tryAgain, RETRY_MS);
      window.addEventListener('online', this.tryAgain);
    }
    this.facts = facts;
    this.onChange(facts.load ?? facts.sync);
  }

  end = (): void => {
    if (!this.isThere) return;
    clearInterval(this.timer);
    window.removeEventListener('online', this.tryAgain);
    this.facts = NONE;
    this.onChange(null);
  };
}
