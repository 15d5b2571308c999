import { lookup } from 'node:dns/promises';
import { isIP, isIPv6, type LookupFunction } from 'node:net';
import { withoutBrackets } from '../../../../../../base/common/without-brackets';
import type {
  OperatingSystem,
  PreviewListener,
} from '../../../../../../base/node/system/operating-system';
import { portOf } from '../../../../../shared/loopback-url';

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

/**
 * All addresses that the host stands for, the system's first choice first. Browsers look for "localhost"
 * at both of these, whatever the system says.
 */
export async function previewAddresses(host: string): Promise<string[]> {
  const name = withoutBrackets(host);
  if (isIP(name)) return [normalAddress(name)];
  if (name === 'localhost' || name.endsWith('.localhost')) return ['127.0.0.1', '::1'];
  const found = await lookup(name, { all: true });
  return [...new Set(found.map(({ address }) => normalAddress(address)))];
}

/** For connections that are to reach what a browser reaches. */
export const lookUpAsBrowser: LookupFunction = (host, _options, answer) => {
  previewAddresses(host).then(
    (addresses) =>
      answer(
        null,
        addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 })),
      ),
    (error) => answer(error, []),
  );
};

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

function withHost(url: URL, address: string): URL {
  const moved = new URL(url);
  moved.hostname = isIPv6(address) ? `[${address}]` : address;
  return moved;
}

/**
 * Where nobody but the owner answers: at the address as it is, or at one that its host's name stands for,
 * when somebody else has another one of these. Null while there is neither.
 */
export async function addressOfOwn(
  url: URL,
  listeners: readonly PreviewListener[],
  isOwn: (there: PreviewListener[]) => Promise<boolean>,
): Promise<string | null> {
  let own: string | null = null;
  let isShared = false;
  for (const address of await previewAddresses(url.hostname)) {
    const there = listenersAtAddress(listeners, address);
    if (there.length === 0) continue;
    if (await isOwn(there)) own ??= address;
    else isShared = true;
  }
  if (own === null) return null;
  return isShared ? withHost(url, own).href : url.href;
}

/** Where the page is the child's alone; and, where it is not, whether somebody else has its port. */
export async function findOwnPage(
  system: OperatingSystem,
  url: URL,
  leader: number | undefined,
): Promise<{ own: string | null; isTaken: boolean }> {
  const listeners = leader ? await system.previewListeners(portOf(url)) : [];
  if (!leader || listeners.length === 0) return { own: null, isTaken: false };
  const own = await addressOfOwn(url, listeners, (there) => system.ownsListeners(leader, there));
  return { own, isTaken: own === null };
}
