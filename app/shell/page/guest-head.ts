function listFavicons(): string[] {
  const declared = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')].map(
    ({ href }) => href,
  );
  if (declared.length > 0) return declared;
  return /^https?:$/.test(location.protocol) ? [`${location.origin}/favicon.ico`] : [];
}

interface HeadListeners {
  onTitle(title: string): void;
  onFavicons(urls: string[]): void;
}

/** The end of some pages never comes, long after their head. */
const SLOW_MS = 500;

/** Tells the page's title and icons once it is read, and again when they change. */
export function watchHead({ onTitle, onFavicons }: HeadListeners): void {
  let title: string | null = null;
  let favicons = '';
  const tell = () => {
    if (document.title !== title) {
      title = document.title;
      onTitle(title);
    }
    const urls = listFavicons();
    if (urls.join('\n') === favicons) return;
    favicons = urls.join('\n');
    onFavicons(urls);
  };
  let isWatching = false;
  const watch = () => {
    if (isWatching) return;
    isWatching = true;
    tell();
    new MutationObserver(tell).observe(document.head ?? document.documentElement, {
      childList: true,
      characterData: true,
      subtree: true,
      attributeFilter: ['href', 'rel'],
    });
  };
  document.addEventListener('DOMContentLoaded', watch);
  setTimeout(() => document.body && watch(), SLOW_MS);
}
