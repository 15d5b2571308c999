/**
 * Lets the scripts that the application injects into a guest page communicate with the main process and with the
 * window's page. The injected scripts run in an isolated world, so the guest page's own scripts can't use the
 * connection.
 */

import type { Unsubscribe } from './transport';

export interface GuestEndpoint {
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Sends a request, and blocks the page until the answer has arrived. */
  requestSynchronously(channel: string, ...args: unknown[]): unknown;
  message(channel: string, ...args: unknown[]): void;
  /** Sends a message to the window's page, which contains the guest element. */
  messageToHost(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
}

/** The main process wraps the injected scripts in a function that defines this variable. */
declare const shellEndpoint: GuestEndpoint;

export function getGuestPageConnection(): GuestEndpoint {
  return shellEndpoint;
}
