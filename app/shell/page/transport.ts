/**
 * The window page's private end of everything that the main process offers it. Scripts that the
 * shell puts before a document's own find it here; the document cannot reach it.
 */
export type Unsubscribe = () => void;

export interface PageEndpoint {
  /** Byte arrays anywhere in the arguments and the answer cross as bytes. */
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  message(channel: string, ...args: unknown[]): void;
  /** The listener receives what the event carries, in the order of sending. */
  subscribe(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
  /** A two-way road of its own for bytes and texts, to whoever serves this name in the shell. */
  openStream(name: string): WebSocket;
}

/** The shell wraps its scripts in one function, which has the endpoint under this name. */
declare const shellEndpoint: PageEndpoint;

export function connectToMainProcess(): PageEndpoint {
  return shellEndpoint;
}
