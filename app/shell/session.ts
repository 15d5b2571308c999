import type { Unsubscribe } from './events';

export interface OutgoingRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
}

/** Answers the headers to send; the request always leaves, also when the hook fails. */
export type HeaderHook = (request: OutgoingRequest) => Promise<Record<string, string>>;

export interface SchemeAnswer {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

export type SchemeHandler = (request: { url: string }) => SchemeAnswer | Promise<SchemeAnswer>;

/** Storage and network of one partition: pages of two sessions share nothing. */
export interface ShellSession {
  readonly partition: string;
  readonly isPersistent: boolean;
  /**
   * Addresses with "*" as a wildcard, such as "https://api.example.com/*". For web sockets, such as
   * "wss://example.com/*", a guest's hook is asked once, with this address itself.
   */
  rewriteRequestHeaders(addresses: string[], hook: HeaderHook): Unsubscribe;
  /** Nothing is permitted until a rule says so. */
  decidePermissions(rule: (permission: string, origin: string) => boolean): void;
  /** Downloads are cancelled until a rule admits them. */
  decideDownloads(rule: (url: string, suggestedName: string) => boolean): void;
  /** Requests that the rule refuses never leave. */
  decideRequests(rule: (url: string) => boolean): void;
  /**
   * Its guests reach no network at all, not even on the ways that no request shows, such as calls
   * between browsers. Before the first guest.
   */
  withholdNetwork(): void;
  /** Answers addresses of a scheme that `declareScheme` made known before the application was ready. */
  handleScheme(scheme: string, handler: SchemeHandler): Unsubscribe;
  /** Without the pages' cookies and credentials unless asked for. */
  fetch(url: string, options?: RequestInit): Promise<Response>;
}

export interface ShellSessions {
  /** The session of the application's own windows. */
  readonly window: ShellSession;
  /** "persist:" at its beginning keeps a partition's storage over restarts. */
  fromPartition(partition: string): ShellSession;
  /** Ends the partition's guests, and deletes all that their pages have stored. */
  erase(partition: string): Promise<void>;
  /** Before the application is ready: pages may open addresses of this scheme as secure ones. */
  declareScheme(scheme: string): void;
}
