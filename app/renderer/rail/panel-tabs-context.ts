import { createContext, useContext, useSyncExternalStore } from 'react';
import { useFreezeValueWhilePageCloses } from '../kit/left-page';
import type { PanelTabs } from './panel-tabs';

const TabsContext = createContext<PanelTabs | null>(null);
export const PanelTabsProvider = TabsContext.Provider;

export function useBrowser() {
  const tabs = useContext(TabsContext);
  if (!tabs) throw new Error('useBrowser must be used within the side panel');
  const view = useFreezeValueWhilePageCloses(
    useSyncExternalStore(tabs.browser.subscribe, tabs.browser.getView),
  );
  return { ...tabs, view };
}
