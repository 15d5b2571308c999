/** Takes the host name as a URL gives it, so that short forms have become full ones. */
export const isLoopbackPreviewHost = (host: string): boolean =>
  host === 'localhost' ||
  host.endsWith('.localhost') ||
  host === '[::1]' ||
  /^127(?:\.\d{1,3}){3}$/.test(host);

export const isLoopbackUrl = (text: string): boolean =>
  URL.canParse(text) && isLoopbackPreviewHost(new URL(text).hostname);

export const portOf = ({ port, protocol }: URL): number =>
  Number(port) || (protocol === 'https:' ? 443 : 80);

/** All names of this computer are one: servers print whichever they like. */
export const sameLoopbackOrigin = (one: URL, other: URL): boolean =>
  one.protocol === other.protocol &&
  isLoopbackPreviewHost(one.hostname) &&
  isLoopbackPreviewHost(other.hostname) &&
  portOf(one) === portOf(other);

/** The same page at another origin. */
export const atOrigin = ({ origin }: URL, { pathname, search, hash }: URL): string =>
  origin + pathname + search + hash;

/** The same page on another port. */
export function onPort(url: URL, port: number): URL {
  const moved = new URL(url);
  moved.port = String(port);
  return moved;
}
