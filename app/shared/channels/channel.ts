/**
 * Channels for communication between the main process and its pages. Each channel is declared once, with its
 * name and the types of its data. The bridge, the handlers in the main process and the fakes in tests use these
 * declarations.
 */

/** The kind of page whose main frame may use a channel: the application's window, or a guest page. */
export type ChannelCaller = 'window' | 'guest';

declare const signature: unique symbol;

/** A request from a page to the main process. If it fails, the page receives the error message. */
export interface RequestChannel<Args extends readonly unknown[], Answer> {
  readonly kind: 'request';
  readonly name: string;
  /**
   * How many arguments the channel accepts. Any others are dropped, for example the event object if the function is
   * used directly as a click handler.
   */
  readonly argumentCount: number;
  readonly caller: ChannelCaller;
  readonly [signature]?: (...args: Args) => Answer;
}

/** A message from a page to the main process that has no response. */
export interface MessageChannel<Args extends readonly unknown[]> {
  readonly kind: 'message';
  readonly name: string;
  readonly caller: ChannelCaller;
  readonly [signature]?: (...args: Args) => void;
}

/** A request that blocks the scripts of a guest page until the main process has responded. */
export interface SynchronousChannel<Args extends readonly unknown[], Answer> {
  readonly kind: 'synchronous';
  readonly name: string;
  readonly caller: 'guest';
  readonly [signature]?: (...args: Args) => Answer;
}

/** An event that the main process sends to a page. Events arrive in the order in which they were sent. */
export interface EventChannel<Args extends readonly unknown[]> {
  readonly kind: 'event';
  readonly name: string;
  readonly argumentCount: number;
  readonly [signature]?: (...args: Args) => void;
}

export function createRequestChannel<Args extends readonly unknown[], Answer>(
  name: string,
  argumentCount: Required<Args>['length'],
  caller: ChannelCaller = 'window',
): RequestChannel<Args, Answer> {
  return { kind: 'request', name, argumentCount, caller };
}

export function createMessageChannel<Args extends readonly unknown[]>(
  name: string,
  caller: ChannelCaller = 'window',
): MessageChannel<Args> {
  return { kind: 'message', name, caller };
}

export function createSynchronousRequestChannel<Args extends readonly unknown[], Answer>(
  name: string,
): SynchronousChannel<Args, Answer> {
  return { kind: 'synchronous', name, caller: 'guest' };
}

/** Declares an event with one argument. */
export function createEventChannel<Payload>(name: string): EventChannel<[payload: Payload]> {
  return { kind: 'event', name, argumentCount: 1 };
}

/** Declares an event without arguments. */
export function createEventChannelWithoutArguments(name: string): EventChannel<[]> {
  return { kind: 'event', name, argumentCount: 0 };
}
