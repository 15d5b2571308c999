import { isLoopbackPreviewHost } from './loopback-url';

/** The public service that answers a site's icon. */
const FAVICON_SERVICE = 'https://www.google.com/s2/favicons';

const IP_ADDRESS = /^[\d.]+$|^\[/;

/**
 * Where to find the icon of a link's site; null for links that no public service can know. It hears the
 * end of the name alone: an answer may hold a link whose name says what nobody else is to know.
 */
export function promptLinkFaviconUrl(link: string): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null;
  const { hostname } = url;
  if (isLoopbackPreviewHost(hostname) || IP_ADDRESS.test(hostname)) return null;
  const domain = hostname.split('.').filter(Boolean).slice(-2);
  if (domain.length < 2) return null;
  const address = encodeURIComponent(`https://${domain.join('.')}`);
  return `${FAVICON_SERVICE}?domain_url=${address}&sz=32`;
}
