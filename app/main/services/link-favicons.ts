import {
  type FaviconSource,
  loadBrowserFavicon,
} from '../../features/browser-workspace/main/browser-favicons';
import { promptLinkFaviconUrl } from '../../shared/prompt-link-favicon';

const MOST_ICONS = 128;

/** The icons of the sites to which links in chats lead; each site is asked for once. */
export function createLinkFavicons(
  source: FaviconSource,
): (href: string) => Promise<string | null> {
  const icons = new Map<string, Promise<string | null>>();
  return async (href) => {
    const address = promptLinkFaviconUrl(href);
    if (!address) return null;
    const known = icons.get(address);
    if (known) return known;
    const [oldest] = icons.keys();
    if (oldest !== undefined && icons.size >= MOST_ICONS) icons.delete(oldest);
    const icon = loadBrowserFavicon(address, source);
    icons.set(address, icon);
    return icon;
  };
}
