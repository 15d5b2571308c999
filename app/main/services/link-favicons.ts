import {
  type FaviconSource,
  loadBrowserFavicon,
} from '../../features/browser-workspace/main/browser-favicons';
import { promptLinkFaviconUrl } from '../../shared/prompt-link-favicon';

const MAX_CACHED_ICONS = 128;

/** Returns a function that loads the icon of a link's website, and caches it. */
export function createLinkFaviconLoader({
  images,
  fetch,
}: FaviconSource): (href: string) => Promise<string | null> {
  // Follows redirects, because the icon service redirects each request to the server that has the icon.
  const source: FaviconSource = {
    images,
    fetch: (url, options) => fetch(url, { ...options, redirect: 'follow' }),
  };
  const icons = new Map<string, Promise<string | null>>();
  return async (href) => {
    const address = promptLinkFaviconUrl(href);
    if (!address) return null;
    const cachedIcon = icons.get(address);
    if (cachedIcon) return cachedIcon;
    const [oldest] = icons.keys();
    if (oldest !== undefined && icons.size >= MAX_CACHED_ICONS) icons.delete(oldest);
    const icon = loadBrowserFavicon(address, source);
    icons.set(address, icon);
    return icon;
  };
}
