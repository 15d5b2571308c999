import { isLoopbackPreviewHost } from './loopback-url';

/** A public service that returns the icon of a website. */
const FAVICON_SERVICE = 'https://www.google.com/s2/favicons';

const IP_ADDRESS = /^[\d.]+$|^\[/;

/** Matches the endings under which countries register websites, such as `.co.uk`. */
const COUNTRY_ENDING = /\.(?:ac|co|com|edu|gov|net|or|org|ne)\.[a-z]{2}$/;

/**
 * Returns the URL of the icon for a link's website. Returns null for addresses that only exist in a local network. The
 * URL contains only the end of the host name, such as `example.com` or `example.co.uk`, because the beginning may be
 * confidential.
 */
export function promptLinkFaviconUrl(link: string): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null;
  const { hostname } = url;
  if (isLoopbackPreviewHost(hostname) || IP_ADDRESS.test(hostname)) return null;
  const parts = hostname.split('.').filter(Boolean);
  const domain = parts.slice(COUNTRY_ENDING.test(parts.join('.')) ? -3 : -2);
  if (domain.length < 2) return null;
  const address = encodeURIComponent(`https://${domain.join('.')}`);
  return `${FAVICON_SERVICE}?domain_url=${address}&sz=32`;
}
