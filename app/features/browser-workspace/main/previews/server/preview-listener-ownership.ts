import { lookup } from 'node:dns/promises';
import { isIP, isIPv6, type LookupFunction } from 'node:net';
import { removeIpv6Brackets } from '../../../../../../base/common/ipv6-brackets';
import type {
  PreviewListener,
  PreviewProcessManager,
} from '../../../../../../base/node/system/operating-system';
import { getPort } from '../../../../../shared/loopback-url';

/** Returns an IP address in its normal form. An IPv4 address in IPv6 notation becomes a plain IPv4 address. */
export function normalizeIpAddress(ipAddress: string): string {
  const address = removeIpv6Brackets(ipAddress).replace(/%.*$/, '');
  if (!isIPv6(address)) return address;
  const normal = removeIpv6Brackets(new URL(`http://[${address}]`).hostname);
  const [, high, low] = /^::ffff:([\da-f]+):([\da-f]+)$/.exec(normal) ?? [];
  if (!high || !low) return normal;
  const bytes = [high, low].flatMap((group) => {
    const value = Number.parseInt(group, 16);
    return [value >> 8, value & 0xff];
  });
  return bytes.join('.');
}

/**
 * Returns all IP addresses of a host. For "localhost", browsers try both the IPv4 and the IPv6 address, regardless of
 * the system's settings.
 */
export async function previewAddresses(host: string): Promise<string[]> {
  const name = removeIpv6Brackets(host);
  if (isIP(name)) return [normalizeIpAddress(name)];
  if (name === 'localhost' || name.endsWith('.localhost')) return ['127.0.0.1', '::1'];
  const lookupResults = await lookup(name, { all: true });
  return [...new Set(lookupResults.map(({ address }) => normalizeIpAddress(address)))];
}

/** Resolves host names in the same way as a browser, so that connections reach the same server. */
export const lookUpAllIpAddresses: LookupFunction = (host, _options, callback) => {
  previewAddresses(host).then(
    (addresses) =>
      callback(
        null,
        addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 })),
      ),
    (error) => callback(error, []),
  );
};

/** Returns the listeners that receive connections to the address. */
export function listenersAtAddress(
  listeners: readonly PreviewListener[],
  address: string,
): PreviewListener[] {
  const listenersOn = (wanted: string) =>
    listeners.filter((listener) => normalizeIpAddress(listener.address) === wanted);
  const exactListeners = listenersOn(address);
  if (exactListeners.length > 0) return exactListeners;
  const ofFamily = listenersOn(isIPv6(address) ? '::' : '0.0.0.0');
  return ofFamily.length > 0 || isIPv6(address) ? ofFamily : listenersOn('::');
}

function withHost(url: URL, address: string): URL {
  const moved = new URL(url);
  moved.hostname = isIPv6(address) ? `[${address}]` : address;
  return moved;
}

/**
 * Returns a URL that reaches only the expected server, or null if the server doesn't listen at this host and port. The
 * URL contains an IP address instead of the host name if the name could also lead to another program.
 */
export async function findReachableServerUrl(
  url: URL,
  listenersOnPort: readonly PreviewListener[],
  areListenersOfServer: (addressListeners: PreviewListener[]) => Promise<boolean>,
): Promise<string | null> {
  let ownAddress: string | null = null;
  let isShared = false;
  for (const address of await previewAddresses(url.hostname)) {
    const addressListeners = listenersAtAddress(listenersOnPort, address);
    if (addressListeners.length === 0) continue;
    if (await areListenersOfServer(addressListeners)) ownAddress ??= address;
    else isShared = true;
  }
  if (ownAddress === null) return null;
  return isShared ? withHost(url, ownAddress).href : url.href;
}

export async function checkWhetherProcessListensAtUrl(
  system: PreviewProcessManager,
  url: URL,
  processId: number | undefined,
): Promise<{ ownUrl: string | null; isPortTaken: boolean }> {
  const listeners = processId ? await system.previewListeners(getPort(url)) : [];
  if (!processId || listeners.length === 0) return { ownUrl: null, isPortTaken: false };
  const ownUrl = await findReachableServerUrl(url, listeners, (addressListeners) =>
    system.ownsListeners(processId, addressListeners),
  );
  return { ownUrl, isPortTaken: ownUrl === null };
}
