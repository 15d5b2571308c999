/**
 * Channels between the main process and its pages. Each is declared once, with its name and the
 * types of what travels on it; the bridge, the handlers and the fakes of tests are made from it.
 */

/** Who may call: the application window's own main frame, or the main frame of a live guest page. */
export type ChannelCaller = 'window' | 'guest';

declare const signature: unique symbol;

/** A question of the page that the main process answers; failures carry their message. */
export interface RequestChannel<Args extends readonly unknown[], Answer> {
  readonly kind: 'request';
  readonly name: string;
  /** What a caller passes beyond these never crosses: a click handler's event, for one. */
  readonly argumentCount: number;
  readonly caller: ChannelCaller;
  readonly [signature]?: (...args: Args) => Answer;
}

/** A word of the page that nobody answers. */
export interface MessageChannel<Args extends readonly unknown[]> {
  readonly kind: 'message';
  readonly name: string;
  readonly caller: ChannelCaller;
  readonly [signature]?: (...args: Args) => void;
}

/** A question that stops the guest page's script until the answer is there. */
export interface SynchronousChannel<Args extends readonly unknown[], Answer> {
  readonly kind: 'synchronous';
  readonly name: string;
  readonly caller: 'guest';
  readonly [signature]?: (...args: Args) => Answer;
}

/** News that the main process pushes to a page, in the order of sending. */
export interface EventChannel<Args extends readonly unknown[]> {
  readonly kind: 'event';
  readonly name: string;
  readonly argumentCount: number;
  readonly [signature]?: (...args: Args) => void;
}

export function request<Args extends readonly unknown[], Answer>(
  name: string,
  argumentCount: Required<Args>['length'],
  caller: ChannelCaller = 'window',
): RequestChannel<Args, Answer> {
  return { kind: 'request', name, argumentCount, caller };
}

export function message<Args extends readonly unknown[]>(
  name: string,
  caller: ChannelCaller = 'window',
): MessageChannel<Args> {
  return { kind: 'message', name, caller };
}

export function synchronous<Args extends readonly unknown[], Answer>(
  name: string,
): SynchronousChannel<Args, Answer> {
  return { kind: 'synchronous', name, caller: 'guest' };
}

/** An event that carries one value. */
export function event<Payload>(name: string): EventChannel<[payload: Payload]> {
  return { kind: 'event', name, argumentCount: 1 };
}

/** An event that says all there is to say by its name. */
export function signal(name: string): EventChannel<[]> {
  return { kind: 'event', name, argumentCount: 0 };
}
