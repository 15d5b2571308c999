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

  note(change: Partial<Facts>): void {
    if (this.facts === NONE) {
      this.timer = setInterval(() => navigator.onLine && this.tryAgain(), RETRY_MS);
      window.addEventListener('online', this.tryAgain);
    }
    this.facts = { ...this.facts, ...change };
    this.onChange(this.facts.load ?? this.facts.sync);
  }

  end = (): void => {
    if (this.facts === NONE) return;
    clearInterval(this.timer);
    window.removeEventListener('online', this.tryAgain);
    this.facts = NONE;
    this.onChange(null);
  };
}
