/** However much is told at once, the page draws it in steps that far apart. */
const STEP_MS = 100;

/**
 * What a channel has told of records that are also read as lists. A list that was asked for before
 * may arrive after it: the newer word holds.
 */
export class LiveRecords<Fields extends object> {
  private clock = 0;
  private drawnAt = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly told = new Map<string, { at: number; value: unknown }>();
  private readonly listeners = new Set<() => void>();

  /** To be noted before a list is asked for. */
  now = (): number => ++this.clock;

  tell<Field extends keyof Fields & string>(id: string, field: Field, value: Fields[Field]): void {
    this.told.set(`${field}:${id}`, { at: this.now(), value });
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.drawnAt = this.clock;
      for (const listener of this.listeners) listener();
    }, STEP_MS);
  }

  /** The value of a list that was asked for at `readAt`, unless something newer was told. */
  latest<Field extends keyof Fields & string>(
    id: string,
    field: Field,
    read: Fields[Field],
    readAt: number,
  ): Fields[Field] {
    const told = this.told.get(`${field}:${id}`);
    return told && told.at > readAt ? (told.value as Fields[Field]) : read;
  }

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  lastDrawn = () => this.drawnAt;
}
