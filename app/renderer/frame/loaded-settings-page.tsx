import { type ComponentType, useEffect, useState } from 'react';
import type { SettingsPageProps } from '../settings/settings-page-props';

type Page = ComponentType<SettingsPageProps>;

let page: Page | null = null;

async function loadPage(): Promise<Page> {
  page = (await import('../settings/settings-page')).SettingsPage;
  return page;
}

/** Else the first look at them would begin with an empty window. Whoever opens them hears of a failure. */
export const preloadSettingsPage = () => void loadPage().catch(() => {});

/**
 * The settings, loaded when they are first opened, or before. Not by `lazy`: React would hold the page back for
 * 300 ms after it has come.
 */
export function LoadedSettingsPage(props: SettingsPageProps) {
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
