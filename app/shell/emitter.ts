import type { Emits, Preventable, Unsubscribe } from './events';

type EventMap = Record<string, readonly unknown[]>;

/** The names of the events whose first argument is a `Preventable`. */
type PreventableName<Events extends EventMap> = {
  [Name in keyof Events]: Events[Name] extends readonly [Preventable, ...unknown[]] ? Name : never;
}[keyof Events];
type RestArguments<Args> = Args extends readonly [Preventable, ...infer Others] ? Others : never;

type AnyListener = (...args: never[]) => void;

export class Emitter<Events extends EventMap> implements Emits<Events> {
  private readonly listeners = new Map<keyof Events, Set<AnyListener>>();

  on<Name extends keyof Events>(
    name: Name,
    listener: (...args: Events[Name]) => void,
  ): Unsubscribe {
    // Creates a new function for each subscription, because the same listener may subscribe twice.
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
        // Catches the error, so that the other listeners still receive the event.
        console.error(`[shell] A listener of "${String(name)}" failed:`, error);
      }
    }
  }

  /** Emits an event, and returns true if a listener has called `preventDefault()`. */
  isPreventedByListener<Name extends PreventableName<Events>>(
    name: Name,
    ...rest: RestArguments<Events[Name]>
  ): boolean {
    let isPrevented = false;
    const event: Preventable = {
      preventDefault: () => {
        isPrevented = true;
      },
    };
    this.emit(name, ...([event, ...rest] as unknown as Events[Name]));
    return isPrevented;
  }

  hasListeners(name: keyof Events): boolean {
    return (this.listeners.get(name)?.size ?? 0) > 0;
  }
}
