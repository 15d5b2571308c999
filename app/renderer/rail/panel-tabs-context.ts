import { createContext, useContext, useSyncExternalStore } from 'react';
import { useUntilLeft } from '../kit/left-page';
import type { PanelTabs } from './panel-tabs';

const TabsContext = createContext<PanelTabs | null>(null);
export const PanelTabsProvider = TabsContext.Provider;

/** The browser of the chat that the panel stands beside. */
export function useBrowser() {
  const tabs = useContext(TabsContext);
  if (!tabs) throw new Error('useBrowser must be used within the side panel');
  const view = useUntilLeft(useSyncExternalStore(tabs.browser.subscribe, tabs.browser.getView));
  return { ...tabs, view };
}
