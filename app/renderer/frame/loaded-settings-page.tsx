import { type ComponentType, useEffect, useState } from 'react';
import type { SettingsPageProps } from '../settings/settings-page-props';

type Page = ComponentType<SettingsPageProps>;

let page: Page | null = null;

async function loadPage(): Promise<Page> {
  page = (await import('../settings/settings-page')).SettingsPage;
  return page;
}

/**
 * Loads the settings page in advance, because otherwise the window would be empty for a moment when the user opens it.
 * Ignores errors, because opening the page reports them.
 */
export const preloadSettingsPage = () => void loadPage().catch(() => {});

/**
 * The settings page. If it wasn't preloaded, it is loaded when it is first opened. Doesn't use `lazy`, because React
 * would delay the loaded page by 300 ms.
 */
export function LazySettingsPage(props: SettingsPageProps) {
  const [LoadedPage, setLoadedPage] = useState(() => page);
  const [error, setError] = useState<unknown>(null);
  useEffect(() => {
    if (LoadedPage) return;
    // The function around `component` is necessary, because React would call the component itself to compute the new
    // state.
    loadPage().then((component) => setLoadedPage(() => component), setError);
  }, [LoadedPage]);
  // Throws the error during rendering, so that the window shows its error page.
  if (error) throw error;
  return LoadedPage ? <LoadedPage {...props} /> : <main className="sheet" />;
}
