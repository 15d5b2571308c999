import { lookup } from 'node:dns/promises';
import { isIP, isIPv6 } from 'node:net';
import { portOf, withoutBrackets } from '../../../../../shared/loopback-url';
import type { OperatingSystem, PreviewListener } from '../system/operating-system';

/** One spelling for each address; an IPv4 address in the clothes of IPv6 is the IPv4 address. */
export function normalAddress(written: string): string {
  const address = withoutBrackets(written).replace(/%.*$/, '');
  if (!isIPv6(address)) return address;
  const normal = withoutBrackets(new URL(`http://[${address}]`).hostname);
  const [, high, low] = /^::ffff:([\da-f]+):([\da-f]+)$/.exec(normal) ?? [];
  if (!high || !low) return normal;
  const bytes = [high, low].flatMap((group) => {
    const value = Number.parseInt(group, 16);
    return [value >> 8, value & 0xff];
  });
  return bytes.join('.');
}

/** All addresses that the host stands for, the system's first choice first. */
export async function previewAddresses(host: string): Promise<string[]> {
  const name = withoutBrackets(host);
  if (isIP(name)) return [normalAddress(name)];
  const found = await lookup(name, { all: true });
  return [...new Set(found.map(({ address }) => normalAddress(address)))];
}

/** Those that get what is sent to the address. */
export function listenersAtAddress(
  listeners: readonly PreviewListener[],
  address: string,
): PreviewListener[] {
  const on = (wanted: string) =>
    listeners.filter((listener) => normalAddress(listener.address) === wanted);
  const own = on(address);
  if (own.length > 0) return own;
  const ofFamily = on(isIPv6(address) ? '::' : '0.0.0.0');
  // What listens on all IPv6 addresses takes IPv4 connections, too.
  return ofFamily.length > 0 || isIPv6(address) ? ofFamily : on('::');
}

export function withHost(url: URL, address: string): URL {
  const moved = new URL(url);
  moved.hostname = isIPv6(address) ? `[${address}]` : address;
  return moved;
}

/**
 * Where the page is the child's alone: at the address as it is, or at the one address of its host on
 * which nobody else answers. Null while there is neither.
 */
export async function ownedPreviewUrl(
  system: OperatingSystem,
  url: URL,
  leader: number | undefined,
): Promise<string | null> {
  if (!leader) return null;
  const listeners = await system.previewListeners(portOf(url));
  if (listeners.length === 0) return null;
  const addresses = await previewAddresses(url.hostname);
  const owned: string[] = [];
  for (const address of addresses) {
    const there = listenersAtAddress(listeners, address);
    if (there.length > 0 && (await system.ownsListeners(leader, there))) owned.push(address);
  }
  const [first] = owned;
  if (first === undefined) return null;
  return owned.length === addresses.length ? url.href : withHost(url, first).href;
}
