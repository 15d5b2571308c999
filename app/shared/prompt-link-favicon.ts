/** The public service that answers a site's icon. */
const FAVICON_SERVICE = 'https://www.google.com/s2/favicons';
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** Where to find the icon of a link's site; null for links that no public service can know. */
export function promptLinkFaviconUrl(link: string): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null;
  if (LOOPBACK_HOSTS.includes(url.hostname)) return null;
  return `${FAVICON_SERVICE}?domain_url=${encodeURIComponent(url.origin)}&sz=32`;
}
