import { type ComponentType, useEffect, useState } from 'react';
import type { SettingsPageProps } from '../settings/settings-page-props';

type Page = ComponentType<SettingsPageProps>;

let page: Page | null = null;

async function loadPage(): Promise<Page> {
  page = (await import('../settings/settings-page')).SettingsPage;
  return page;
}

/**
 * Loads the settings page in advance, so that the window isn't empty when it is first opened. Ignores errors, which
 * appear when the user opens the page.
 */
export const preloadSettingsPage = () => void loadPage().catch(() => {});

/**
 * The settings page, loaded when it is first opened if it wasn't preloaded. Doesn't use `lazy`, because React would
 * delay the loaded page by 300 ms.
 */
export function LazySettingsPage(props: SettingsPageProps) {
  const [Loaded, setLoaded] = useState(() => page);
  useEffect(() => {
    if (Loaded) return;
    loadPage().then(
      (loaded) => setLoaded(() => loaded),
      (error) =>
        setLoaded(() => {
          throw error;
        }),
    );
  }, [Loaded]);
  return Loaded ? <Loaded {...props} /> : <main className="sheet" />;
}
