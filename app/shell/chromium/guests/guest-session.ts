import { virtualOrigin, WindowSession } from '../window-session';
import type { SocketHeaders } from './socket-headers';

const PERSISTENT_PREFIX = 'persist:';

/** The rules of one partition of guests; a guest may do nothing that no rule admits. */
export class GuestSession extends WindowSession {
  override readonly isPersistent: boolean;
  override permits: (permission: string, origin: string) => boolean = () => false;
  override admitsDownload: (url: string, suggestedName: string) => boolean = () => false;

  hasNetwork = true;

  constructor(
    override readonly partition: string,
    private readonly declaredSchemes: ReadonlySet<string>,
  ) {
    super();
    this.isPersistent = partition.startsWith(PERSISTENT_PREFIX);
  }

  override withholdNetwork(): void {
    this.hasNetwork = false;
  }

  /** The address as main-process code knows it: "name://host/path" of a scheme of ours. */
  ownAddress(url: string): string {
    for (const scheme of this.declaredSchemes) {
      const origin = virtualOrigin(scheme);
      if (url.startsWith(origin)) return `${scheme}://${url.slice(origin.length)}`;
    }
    return url;
  }

  /** The address under which the browser can open it. */
  browserAddress(url: string): string {
    const scheme = url.slice(0, url.indexOf('://'));
    return this.declaredSchemes.has(scheme)
      ? virtualOrigin(scheme) + url.slice(scheme.length + 3)
      : url;
  }

  /** Web sockets cannot wait for a hook, so each is asked ahead, for the address that it named. */
  socketHeaders(): Promise<SocketHeaders[]> {
    const asked = [...this.hooks].flatMap(({ addresses, hook }) =>
      addresses
        .filter((address) => /^wss?:/.test(address))
        .map(async (address) => ({
          address,
          headers: await hook({ url: address, method: 'GET', headers: {} }),
        })),
    );
    return Promise.all(asked);
  }

  override admitsRequest(url: string): boolean {
    return super.admitsRequest(this.ownAddress(url));
  }
}
