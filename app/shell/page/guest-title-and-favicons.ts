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

/**
 * The time after which the title and icons are read even if the document is still loading, because some pages never
 * finish.
 */
const MAX_WAIT_MS = 500;

/** Reports the page's title and icons when the document has loaded, and whenever they change. */
export function watchTitleAndFavicons({ onTitle, onFavicons }: HeadListeners): void {
  let title: string | null = null;
  let favicons = '';
  const reportChanges = () => {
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
  const startWatching = () => {
    if (isWatching) return;
    isWatching = true;
    reportChanges();
    new MutationObserver(reportChanges).observe(document.head ?? document.documentElement, {
      childList: true,
      characterData: true,
      subtree: true,
      attributeFilter: ['href', 'rel'],
    });
  };
  document.addEventListener('DOMContentLoaded', startWatching);
  setTimeout(() => document.body && startWatching(), MAX_WAIT_MS);
}
