export type RuntimeEventRecord = { type: string } & Record<string, unknown>;

type Watcher = (event: Record<string, unknown>) => void;

/**
 * Sends events to the desktop application. Events that need a response wait until the application is connected, so that
 * none is lost or sent twice.
 */
export class EventStream {
  readonly #watchers = new Set<Watcher>();
  /**
   * Removes secrets from a text. Must be called before the text is encoded, because secrets can't be found in encoded
   * text.
   */
  readonly redact: (text: string) => string;
  #waiting: RuntimeEventRecord[] = [];
  /** Returns the events that each newly connected desktop must get, such as open permission requests. */
  listOpenRequests: () => RuntimeEventRecord[] = () => [];

  constructor(redact: (text: string) => string) {
    this.redact = redact;
  }

  emit(event: RuntimeEventRecord): void {
    const clean = this.#clean(event);
    for (const watcher of this.#watchers) watcher(clean);
  }

  /** Sends a request that must reach the desktop exactly once. */
  request(event: RuntimeEventRecord): void {
    if (this.#watchers.size > 0) this.emit(event);
    else this.#waiting.push(event);
  }

  removeWaitingRequests(matches: (event: RuntimeEventRecord) => boolean): boolean {
    const remaining = this.#waiting.filter((event) => !matches(event));
    const withdrawn = remaining.length < this.#waiting.length;
    this.#waiting = remaining;
    return withdrawn;
  }

  watch(watcher: Watcher): () => void {
    this.#watchers.add(watcher);
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const event of [...this.listOpenRequests(), ...waiting]) watcher(this.#clean(event));
    return () => this.#watchers.delete(watcher);
  }

  /**
   * Removes secrets from an event, and also properties that are undefined, which the desktop's protocol doesn't
   * support.
   */
  #clean(event: RuntimeEventRecord): Record<string, unknown> {
    return JSON.parse(this.redact(JSON.stringify(event)));
  }
}
