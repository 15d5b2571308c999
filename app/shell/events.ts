/** Ends a subscription; calling it again does nothing. */
export type Unsubscribe = () => void;

/** An event whose default action a listener can prevent. */
export interface Preventable {
  preventDefault(): void;
}

/** An object with typed events. `on('closed', …)` adds a listener and returns a function that removes it. */
export interface Emits<Events extends Record<string, readonly unknown[]>> {
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): Unsubscribe;
}
