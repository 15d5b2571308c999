type Listener<Args extends readonly unknown[]> = (...args: Args) => void;

/** An event with its arguments, as `emit` takes them. */
export type EmittedEvent<Events extends Record<keyof Events, readonly unknown[]>> = {
  [Name in keyof Events]: [name: Name, ...args: Events[Name]];
}[keyof Events];

/** `Events` names the arguments of each event. */
export class SimpleEventEmitter<Events extends Record<keyof Events, readonly unknown[]>> {
  private readonly listeners = new Map<keyof Events, Set<Listener<never>>>();

  on<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    const group = this.listeners.get(event) ?? new Set();
    this.listeners.set(event, group.add(listener));
    return this;
  }

  off<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    this.listeners.get(event)?.delete(listener);
    return this;
  }

  /** Answers whether anyone listened. */
  emit(...[event, ...args]: EmittedEvent<Events>): boolean {
    const group = this.listeners.get(event);
    if (!group?.size) return false;
    for (const listener of Array.from(group)) (listener as Listener<unknown[]>)(...args);
    return true;
  }

  removeAllListeners(event?: keyof Events): void {
    if (event === undefined) this.listeners.clear();
    else this.listeners.delete(event);
  }
}
