/**
 * Finds the page's icon URLs and passes them on when the list differs from the last one told.
 * Declared icon links win; without any, an http or https page falls back to `/favicon.ico` at its
 * origin. Other pages give an empty list, which isn't told as long as nothing was told before.
 */
function listFavicons(): string[] {
  const declared = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')].map(
    ({ href }) => href,
  );
  if (declared.length > 0) return declared;
  return /^https?:$/.test(location.protocol) ? [`${location.origin}/favicon.ico`] : [];
}

/** Tells the page's icons once it is read, and again when they change. */
export function watchFavicons(onChange: (urls: string[]) => void): void {
  let told = '';
  const tell = () => {
    const urls = listFavicons();
    if (urls.join('\n') === told) return;
    told = urls.join('\n');
    onChange(urls);
  };
  document.addEventListener('DOMContentLoaded', () => {
    tell();
    new MutationObserver(tell).observe(document.head ?? document.documentElement, {
      childList: true,
      subtree: true,
      attributeFilter: ['href', 'rel'],
    });
  });
}
