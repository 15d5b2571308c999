import type { Emits, Preventable, Unsubscribe } from './events';

type EventMap = Record<string, readonly unknown[]>;

/** Events whose first value lets a listener hold their default course back. */
type PreventableName<Events extends EventMap> = {
  [Name in keyof Events]: Events[Name] extends readonly [Preventable, ...unknown[]] ? Name : never;
}[keyof Events];
type Rest<Args> = Args extends readonly [Preventable, ...infer Others] ? Others : never;

type AnyListener = (...args: never[]) => void;

export class Emitter<Events extends EventMap> implements Emits<Events> {
  private readonly listeners = new Map<keyof Events, Set<AnyListener>>();

  on<Name extends keyof Events>(
    name: Name,
    listener: (...args: Events[Name]) => void,
  ): Unsubscribe {
    // A function of its own for each subscription: the same listener may subscribe twice.
    const entry: AnyListener = (...args) => listener(...(args as unknown as Events[Name]));
    const group = this.listeners.get(name) ?? new Set();
    this.listeners.set(name, group.add(entry));
    return () => group.delete(entry);
  }

  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void {
    for (const listener of Array.from(this.listeners.get(name) ?? [])) {
      try {
        (listener as unknown as (...args: Events[Name]) => void)(...args);
      } catch (error) {
        // One broken listener must not keep the event from the others.
        console.error(`[shell] A listener of "${String(name)}" failed:`, error);
      }
    }
  }

  /** Raises an event that can be held back; true when a listener did. */
  isHeldBack<Name extends PreventableName<Events>>(
    name: Name,
    ...rest: Rest<Events[Name]>
  ): boolean {
    let heldBack = false;
    const event: Preventable = {
      preventDefault: () => {
        heldBack = true;
      },
    };
    this.emit(name, ...([event, ...rest] as unknown as Events[Name]));
    return heldBack;
  }

  hasListeners(name: keyof Events): boolean {
    return (this.listeners.get(name)?.size ?? 0) > 0;
  }
}
