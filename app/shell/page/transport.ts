/**
 * Connects the scripts that the application injects into a window's page with the main process. The
 * document's own scripts can't use the connection.
 */

export type Unsubscribe = () => void;

export interface MainProcessConnection {
  /** Sends a request and returns the answer. Both may contain byte arrays. */
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  message(channel: string, ...args: unknown[]): void;
  /** Adds a listener for an event of the main process. Events arrive in the order of sending. */
  subscribe(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
  openStream(name: string): WebSocket;
}

/** The main process defines this variable when it injects the script into the page. */
declare const shellEndpoint: MainProcessConnection;

export function getMainProcessConnection(): MainProcessConnection {
  return shellEndpoint;
}
