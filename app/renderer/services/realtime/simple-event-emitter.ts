type Listener<Args extends readonly unknown[]> = (...args: Args) => void;

/** The name of an event followed by its arguments, as passed to `emit`. */
export type EmittedEvent<Events extends Record<keyof Events, readonly unknown[]>> = {
  [Name in keyof Events]: [name: Name, ...args: Events[Name]];
}[keyof Events];

/** An event emitter. `Events` maps the name of each event to the types of its arguments. */
export class SimpleEventEmitter<Events extends Record<keyof Events, readonly unknown[]>> {
  private readonly listeners = new Map<keyof Events, Set<Listener<never>>>();

  on<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    const eventListeners = this.listeners.get(event) ?? new Set();
    this.listeners.set(event, eventListeners.add(listener));
    return this;
  }

  off<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    this.listeners.get(event)?.delete(listener);
    return this;
  }

  /** Calls the listeners of an event, and returns whether there were any. */
  emit(...[event, ...args]: EmittedEvent<Events>): boolean {
    const eventListeners = this.listeners.get(event);
    if (!eventListeners?.size) return false;
    for (const listener of Array.from(eventListeners)) (listener as Listener<unknown[]>)(...args);
    return true;
  }

  removeAllListeners(event?: keyof Events): void {
    if (event === undefined) this.listeners.clear();
    else this.listeners.delete(event);
  }
}
