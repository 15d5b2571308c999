import { isLoopbackPreviewHost } from './loopback-url';

/** A public service that returns the icon of a website. */
const FAVICON_SERVICE = 'https://www.google.com/s2/favicons';

const IP_ADDRESS = /^[\d.]+$|^\[/;

/**
 * Returns the URL of the icon for a link's website. Returns null for addresses that only exist in a local network. The
 * URL contains only the last two parts of the host name, because the beginning may be confidential.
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
