import type { Unsubscribe } from './events';

export interface OutgoingRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
}

/** Returns the headers to send with a request. If this function rejects, the original headers are used. */
export type RequestHeaderHook = (request: OutgoingRequest) => Promise<Record<string, string>>;

export interface SchemeAnswer {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

export type SchemeHandler = (request: { url: string }) => SchemeAnswer | Promise<SchemeAnswer>;

/**
 * The storage and the network rules that a group of pages shares. Each session is identified by the name of its
 * partition, and shares no data with other sessions.
 */
export interface ShellSession {
  readonly partition: string;
  readonly isPersistent: boolean;
  /**
   * Lets the hook change the headers of requests to these addresses, in which "*" stands for any text, as in
   * "https://api.example.com/*". For WebSocket addresses such as "wss://example.com/*" in guest pages, the
   * hook is called in advance, with the pattern itself as the URL.
   */
  rewriteRequestHeaders(addresses: string[], hook: RequestHeaderHook): Unsubscribe;
  /** Sets the rule that grants or denies permissions to pages. Without a rule, guest pages get none. */
  decidePermissions(rule: (permission: string, origin: string) => boolean): void;
  /** Sets the rule that allows or cancels downloads. Without a rule, embedded web pages can't download anything. */
  decideDownloads(rule: (url: string, suggestedName: string) => boolean): void;
  /** Sets the rule that allows or blocks requests. */
  decideRequests(rule: (url: string) => boolean): void;
  /**
   * Blocks all network access of the session's guest pages, including connections without HTTP requests, such
   * as WebRTC calls. It has to be called before the first guest page opens.
   */
  blockNetwork(): void;
  /**
   * Sets the handler that answers requests to a URL scheme. `declareScheme` must have declared the scheme
   * before.
   */
  handleScheme(scheme: string, handler: SchemeHandler): Unsubscribe;
  /** Sends a request from the main process, without the cookies of the session's pages. */
  fetch(url: string, options?: RequestInit): Promise<Response>;
}

export interface ShellSessions {
  /** The session of the application's own windows. */
  readonly window: ShellSession;
  /**
   * Returns the session of a partition. If the partition's name begins with "persist:", its data is kept
   * after a restart.
   */
  fromPartition(partition: string): ShellSession;
  /** Closes the guest pages of a persistent partition, and deletes all data that they have stored. */
  erase(partition: string): Promise<void>;
  /**
   * Lets embedded web pages load URLs with this scheme, and treats the loaded pages as secure, like HTTPS pages. Must
   * be called before the application is ready.
   */
  declareScheme(scheme: string): void;
}
