/*
 * Holds the replaceable rules, header hooks and scheme handlers that `interceptRequests` consults
 * when the browser pauses a request, starts a download or needs its permissions set. Changes to
 * hooks, schemes, permissions or the request rule also notify the observers, so that
 * `interceptRequests` sends the grants and URL patterns to the browser again. A paused request
 * must first pass `allowsRequest`. It is then answered by a scheme handler if one matches, and
 * otherwise continues with the headers from `headersFor`.
 */
import type { Protocol } from 'devtools-protocol';
import { matchesUrlPattern } from '../address-pattern';
import type { Unsubscribe } from '../events';
import type { RequestHeaderHook, SchemeHandler, ShellSession } from '../session';

/** The permissions that a page can get. All others are refused without asking. */
const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  'audioCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'displayCapture',
  'geolocation',
  'notifications',
  'videoCapture',
];

/** The permissions that the application's own user interface has without asking. */
const OWN_PERMISSIONS = new Set([
  'audioCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'notifications',
]);

type Rule<Args extends unknown[]> = (...args: Args) => boolean;

/** The session of the application's own windows, with the rules for their requests, downloads and permissions. */
export class WindowSession implements ShellSession {
  readonly partition: string = '';
  readonly isPersistent: boolean = true;
  /**
   * The insertion order matters, because `headersFor` runs the matching hooks in this order.
   */
  protected readonly hooks = new Set<{ addresses: string[]; hook: RequestHeaderHook }>();
  private readonly schemes = new Map<string, SchemeHandler>();
  private readonly observers = new Set<() => void>();
  permits: Rule<[permission: string, origin: string]> = (permission) =>
    OWN_PERMISSIONS.has(permission);
  allowsDownload: Rule<[url: string, suggestedName: string]> = () => true;
  private requestRule: Rule<[url: string]> | null = null;

  /** The URL patterns of the requests that must be intercepted. */
  get patterns(): string[] {
    // A request rule must see every address, so the wildcard replaces the narrower patterns.
    if (this.requestRule) return ['*'];
    return [
      ...[...this.hooks].flatMap(({ addresses }) => addresses),
      ...[...this.schemes.keys()].map((scheme) => `${getSchemeOrigin(scheme)}*`),
    ];
  }

  onChange(observer: () => void): Unsubscribe {
    this.observers.add(observer);
    return () => this.observers.delete(observer);
  }

  rewriteRequestHeaders(addresses: string[], hook: RequestHeaderHook): Unsubscribe {
    // A new object for each call lets the same hook be registered twice, with each returned
    // function removing only its own entry.
    const entry = { addresses, hook };
    this.hooks.add(entry);
    this.tellChange();
    return () => {
      this.hooks.delete(entry);
      this.tellChange();
    };
  }

  decidePermissions(rule: Rule<[permission: string, origin: string]>): void {
    this.permits = rule;
    this.tellChange();
  }

  decideDownloads(rule: Rule<[url: string, suggestedName: string]>): void {
    // Needs no `tellChange`, because the rule is read when a download begins and is not part of
    // what the browser was told.
    this.allowsDownload = rule;
  }

  decideRequests(rule: Rule<[url: string]>): void {
    this.requestRule = rule;
    this.tellChange();
  }

  blockNetwork(): void {
    throw new Error(
      'Cannot block network access for an application window. Only embedded web pages support this.',
    );
  }

  handleScheme(scheme: string, handler: SchemeHandler): Unsubscribe {
    this.schemes.set(scheme, handler);
    this.tellChange();
    return () => {
      // A later call for the same scheme replaces the handler, and ending the older registration
      // must not remove the newer one.
      if (this.schemes.get(scheme) === handler) this.schemes.delete(scheme);
      this.tellChange();
    };
  }

  async fetch(url: string, options: RequestInit = {}): Promise<Response> {
    // The caller's options come last, so they can override `credentials`.
    return fetch(url, { credentials: 'omit', ...options });
  }

  permissionsFor(origin: string): Protocol.Browser.PermissionType[] {
    // A rule can only choose from `PERMISSIONS`; it can't grant anything outside that list.
    return PERMISSIONS.filter((permission) => this.permits(permission, origin));
  }

  allowsRequest(url: string): boolean {
    return this.requestRule?.(url) ?? true;
  }

  /**
   * Returns null if no hook matches, and the request then continues with its headers untouched.
   */
  async headersFor({ url, method, headers }: Protocol.Network.Request) {
    const hooks = [...this.hooks].filter(({ addresses }) =>
      addresses.some((pattern) => matchesUrlPattern(pattern, url)),
    );
    if (hooks.length === 0) return null;
    let current: Record<string, string> = { ...headers };
    for (const { hook } of hooks) {
      try {
        // Each hook gets the headers that the previous one returned. If a hook throws, its result
        // is skipped and the request still goes on.
        current = await hook({ url, method, headers: current });
      } catch (error) {
        console.error('[shell] A header hook failed:', error);
      }
    }
    return current;
  }

  async respondToSchemeRequest(url: string) {
    for (const [scheme, handler] of this.schemes) {
      const origin = getSchemeOrigin(scheme);
      if (url.startsWith(origin))
        return handler({ url: `${scheme}://${url.slice(origin.length)}` });
    }
    return null;
  }

  private tellChange(): void {
    for (const observer of this.observers) observer();
  }
}

/**
 * Returns the origin that replaces a custom scheme, because the browser doesn't support those: "name://host/path"
 * becomes "https://name.localhost/host/path".
 */
export const getSchemeOrigin = (scheme: string) => `https://${scheme}.localhost/`;
