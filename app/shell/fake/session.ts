/*
 * Simulates browser sessions by storing the rules and handlers that the application registers. The
 * `decide…` methods replace public function fields, which a test calls directly to see what a rule
 * answers. `headersFor` and `open` play the browser's part and run the registered header hooks and
 * scheme handlers. The store at the end hands out one session per partition, so code that names
 * the same partition shares its rules.
 */
import { matchesUrlPattern } from '../address-pattern';
import type { Unsubscribe } from '../events';
import type {
  OutgoingRequest,
  RequestHeaderHook,
  SchemeAnswer,
  SchemeHandler,
  ShellSession,
  ShellSessions,
} from '../session';

export class FakeSession implements ShellSession {
  readonly isPersistent: boolean;
  private readonly hooks = new Set<{ addresses: string[]; hook: RequestHeaderHook }>();
  private readonly schemes = new Map<string, SchemeHandler>();

  /**
   * Until a rule is set, permissions and downloads are refused, while requests are allowed.
   */
  permits = (_permission: string, _origin: string) => false;
  allowsDownload = (_url: string, _suggestedName: string) => false;
  allowsRequest = (_url: string) => true;
  hasNetwork = true;
  /** The fake implementation of `fetch`. It throws an error, unless a test replaces this function. */
  answerFetch = async (url: string, _options?: RequestInit): Promise<Response> => {
    throw new TypeError(`Nothing answers ${url}`);
  };

  constructor(readonly partition: string) {
    this.isPersistent = partition.startsWith('persist:') || partition === '';
  }

  rewriteRequestHeaders(addresses: string[], hook: RequestHeaderHook): Unsubscribe {
    // A new object for each call, so the same hook can be registered twice and each registration
    // removed on its own.
    const entry = { addresses, hook };
    this.hooks.add(entry);
    return () => this.hooks.delete(entry);
  }

  decidePermissions(rule: (permission: string, origin: string) => boolean): void {
    this.permits = rule;
  }

  decideDownloads(rule: (url: string, suggestedName: string) => boolean): void {
    this.allowsDownload = rule;
  }

  decideRequests(rule: (url: string) => boolean): void {
    this.allowsRequest = rule;
  }

  blockNetwork(): void {
    this.hasNetwork = false;
  }

  handleScheme(scheme: string, handler: SchemeHandler): Unsubscribe {
    this.schemes.set(scheme, handler);
    return () => {
      // A later handler may have replaced this one. If A and then B register for one scheme,
      // ending A's subscription must leave B in place.
      if (this.schemes.get(scheme) === handler) this.schemes.delete(scheme);
    };
  }

  /**
   * Looks up `answerFetch` at each call, so a replacement also works for code that took hold of
   * `fetch` earlier.
   */
  fetch = (url: string, options?: RequestInit): Promise<Response> => this.answerFetch(url, options);

  /** Returns the headers of a page's request after all registered hooks have changed them. */
  async headersFor(request: OutgoingRequest): Promise<Record<string, string>> {
    let { headers } = request;
    for (const { addresses, hook } of this.hooks) {
      if (!addresses.some((pattern) => matchesUrlPattern(pattern, request.url))) continue;
      // Hooks run in the order of registration, and each receives the headers that the previous
      // one returned. If a hook rejects, the headers stay as they were before it and the next hook
      // still runs.
      headers = await hook({ ...request, headers }).catch(() => headers);
    }
    return headers;
  }

  /** Returns the response of the handler that is registered for the URL's scheme. */
  async open(url: string): Promise<SchemeAnswer | undefined> {
    return this.schemes.get(url.slice(0, url.indexOf(':')))?.({ url });
  }
}

export class FakeSessions implements ShellSessions {
  /**
   * Kept outside `partitions`, so `fromPartition` never returns this session and `erase` can't
   * remove it.
   */
  readonly window = new FakeSession('');
  readonly declaredSchemes: string[] = [];
  private readonly partitions = new Map<string, FakeSession>();

  fromPartition(partition: string): FakeSession {
    const existingSession = this.partitions.get(partition);
    if (existingSession) return existingSession;
    const session = new FakeSession(partition);
    this.partitions.set(partition, session);
    return session;
  }

  /**
   * The next `fromPartition` creates a new session without rules or hooks. Code that still holds
   * the old object keeps using it unchanged.
   */
  erase = async (partition: string): Promise<void> => void this.partitions.delete(partition);

  declareScheme(scheme: string): void {
    this.declaredSchemes.push(scheme);
  }
}
