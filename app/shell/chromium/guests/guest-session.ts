import { getSchemeOrigin, WindowSession } from '../window-session';
import type { WebSocketHeaders } from './web-socket-headers';

const PERSISTENT_PREFIX = 'persist:';

/** The rules for the guest pages of one partition. Downloads and permissions are refused unless a rule allows them. */
export class GuestSession extends WindowSession {
  override readonly isPersistent: boolean;
  override permits: (permission: string, origin: string) => boolean = () => false;
  override allowsDownload: (url: string, suggestedName: string) => boolean = () => false;

  hasNetwork = true;

  constructor(
    override readonly partition: string,
    private readonly declaredSchemes: ReadonlySet<string>,
  ) {
    super();
    this.isPersistent = partition.startsWith(PERSISTENT_PREFIX);
  }

  override blockNetwork(): void {
    this.hasNetwork = false;
  }

  /**
   * Converts a URL of the browser to the form that the main process uses, such as "name://host/path" for a custom
   * scheme.
   */
  toInternalAddress(url: string): string {
    for (const scheme of this.declaredSchemes) {
      const origin = getSchemeOrigin(scheme);
      if (url.startsWith(origin)) return `${scheme}://${url.slice(origin.length)}`;
    }
    return url;
  }

  /**
   * Returns the address under which the browser can open a page. It differs from the page's own URL if that has a
   * custom scheme.
   */
  toBrowserAddress(url: string): string {
    const scheme = url.slice(0, url.indexOf('://'));
    return this.declaredSchemes.has(scheme)
      ? getSchemeOrigin(scheme) + url.slice(scheme.length + 3)
      : url;
  }

  /**
   * Returns the headers for WebSocket requests. They must be known in advance, because the browser can't pause these
   * requests.
   */
  getWebSocketHeaders(): Promise<WebSocketHeaders[]> {
    const headerRequests = [...this.hooks].flatMap(({ addresses, hook }) =>
      addresses
        .filter((address) => /^wss?:/.test(address))
        .map(async (address) => ({
          address,
          headers: await hook({ url: address, method: 'GET', headers: {} }),
        })),
    );
    return Promise.all(headerRequests);
  }

  override allowsRequest(url: string): boolean {
    return super.allowsRequest(this.toInternalAddress(url));
  }
}
