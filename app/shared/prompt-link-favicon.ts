import { isLoopbackPreviewHost } from './loopback-url';

/** The public service that answers a site's icon. */
const FAVICON_SERVICE = 'https://www.google.com/s2/favicons';

/** Where to find the icon of a link's site; null for links that no public service can know. */
export function promptLinkFaviconUrl(link: string): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null;
  if (isLoopbackPreviewHost(url.hostname)) return null;
  return `${FAVICON_SERVICE}?domain_url=${encodeURIComponent(url.origin)}&sz=32`;
}
