import { SidePanelTab, type SidePanelTabProps } from '../panel/side-panel-tab';
import { useBrowser } from '../panel-tabs-context';
import { usePublishedVersion } from './use-published-version';

const NEW_TAB = 'New Tab';

/** A tab of the panel that bears the name of its page. */
export function PageTab({
  browserTabId,
  ...tab
}: Omit<SidePanelTabProps, 'label'> & { browserTabId: string | undefined }) {
  const page = useBrowser().view.workspace?.tabs.find(({ tabId }) => tabId === browserTabId);
  // It looks like the preview, and bears the same name.
  const label = usePublishedVersion(page)
    ? 'Published'
    : page?.title.trim() || page?.url.trim() || NEW_TAB;
  // A page that failed to load still has the icon of the one before.
  const picture = page?.loadErrorMessage ? null : page?.faviconUrl;
  return <SidePanelTab {...tab} label={label} picture={picture} />;
}
