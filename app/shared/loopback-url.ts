/** Expects `URL.hostname`, in which short forms such as "127.1" are already expanded. */
export const isLoopbackPreviewHost = (host: string): boolean =>
  host === 'localhost' ||
  host.endsWith('.localhost') ||
  host === '[::1]' ||
  /^127(?:\.\d{1,3}){3}$/.test(host);

export const isLoopbackUrl = (text: string): boolean =>
  URL.canParse(text) && isLoopbackPreviewHost(new URL(text).hostname);

export const getPort = ({ port, protocol }: URL): number =>
  Number(port) || (protocol === 'https:' ? 443 : 80);

/**
 * Returns whether both URLs have the same protocol and port on this computer. Ignores the host name, because
 * development servers print different ones, such as "localhost" and "127.0.0.1".
 */
export const sameLoopbackOrigin = (first: URL, second: URL): boolean =>
  first.protocol === second.protocol &&
  isLoopbackPreviewHost(first.hostname) &&
  isLoopbackPreviewHost(second.hostname) &&
  getPort(first) === getPort(second);

/** Returns the second URL with the origin of the first. */
export const combineOriginAndPath = ({ origin }: URL, { pathname, search, hash }: URL): string =>
  origin + pathname + search + hash;

/** Returns the URL with another port. */
export function replacePort(url: URL, port: number): URL {
  const moved = new URL(url);
  moved.port = String(port);
  return moved;
}
