/**
 * A guest page's private end of what the main process and the window's page offer it. The guest
 * script finds it here, in a world of its own; the page cannot reach it.
 */
import type { Unsubscribe } from './transport';

export interface GuestEndpoint {
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Stops the page until the answer is there. */
  requestSynchronously(channel: string, ...args: unknown[]): unknown;
  message(channel: string, ...args: unknown[]): void;
  /** To the page that holds the guest element. */
  messageToHost(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
}

/** The shell wraps its scripts in one function, which has the endpoint under this name. */
declare const shellEndpoint: GuestEndpoint;

export function connectGuest(): GuestEndpoint {
  return shellEndpoint;
}
