/*
 * Shares the tabs of the side panel with the components inside it and renders them again when the
 * browser view changes, except while their page is closing.
 */
import { createContext, useContext, useSyncExternalStore } from 'react';
import { useFreezeValueWhilePageCloses } from '../kit/left-page';
import type { PanelTabs } from './panel-tabs';

const TabsContext = createContext<PanelTabs | null>(null);
export const PanelTabsProvider = TabsContext.Provider;

export function useSidePanelBrowser() {
  const tabs = useContext(TabsContext);
  if (!tabs) throw new Error('useSidePanelBrowser must be used within the side panel');
  const view = useFreezeValueWhilePageCloses(
    useSyncExternalStore(tabs.browser.subscribe, tabs.browser.getView),
  );
  return { ...tabs, view };
}
