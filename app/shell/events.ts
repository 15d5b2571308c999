/** Ends a subscription; calling it again does nothing. */
export type Unsubscribe = () => void;

/** An event whose default course a listener can hold back. */
export interface Preventable {
  preventDefault(): void;
}

/** Typed subscriptions: `on('closed', …)` answers the function that ends it. */
export interface Emits<Events extends Record<string, readonly unknown[]>> {
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): Unsubscribe;
}
