export type RuntimeEventRecord = { type: string } & Record<string, unknown>;

type Watcher = (event: Record<string, unknown>) => void;

/** The events for the desktop. Requests wait for a watcher, so that none is lost or sent twice. */
export class EventStream {
  readonly #watchers = new Set<Watcher>();
  /** For what leaves in a form in which the stream itself could find no secret. */
  readonly redact: (text: string) => string;
  #waiting: RuntimeEventRecord[] = [];
  /** What a new watcher must be told again, such as open questions. */
  listOpenRequests: () => RuntimeEventRecord[] = () => [];

  constructor(redact: (text: string) => string) {
    this.redact = redact;
  }

  emit(event: RuntimeEventRecord): void {
    const clean = this.#clean(event);
    for (const watcher of this.#watchers) watcher(clean);
  }

  /** For a request that must reach the desktop exactly once. */
  request(event: RuntimeEventRecord): void {
    if (this.#watchers.size > 0) this.emit(event);
    else this.#waiting.push(event);
  }

  removeWaitingRequests(matches: (event: RuntimeEventRecord) => boolean): boolean {
    const left = this.#waiting.filter((event) => !matches(event));
    const withdrawn = left.length < this.#waiting.length;
    this.#waiting = left;
    return withdrawn;
  }

  watch(watcher: Watcher): () => void {
    this.#watchers.add(watcher);
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const event of [...this.listOpenRequests(), ...waiting]) watcher(this.#clean(event));
    return () => this.#watchers.delete(watcher);
  }

  /** Also drops members without a value, which the wire's objects cannot hold. */
  #clean(event: RuntimeEventRecord): Record<string, unknown> {
    return JSON.parse(this.redact(JSON.stringify(event)));
  }
}
