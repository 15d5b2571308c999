import { SidePanelTab, type SidePanelTabProps } from '../panel/side-panel-tab';
import { useSidePanelBrowser } from '../panel-tabs-context';
import { usePublishedDeploymentId } from './use-published-version';

const NEW_TAB = 'New Tab';

/** A tab of the side panel with the title of a web page. */
export function PageTab({
  browserTabId,
  ...tab
}: Omit<SidePanelTabProps, 'label'> & { browserTabId: string | undefined }) {
  const page = useSidePanelBrowser().view.workspace?.tabs.find(
    ({ tabId }) => tabId === browserTabId,
  );
  // Labels the tab of the published app “Published”, because the title of its page would be the same as the title of
  // the app's preview.
  const label = usePublishedDeploymentId(page)
    ? 'Published'
    : page?.title.trim() || page?.url.trim() || NEW_TAB;
  // After a failed load, the tab's icon still belongs to the previous page.
  const picture = page?.loadErrorMessage ? null : page?.faviconUrl;
  return <SidePanelTab {...tab} label={label} picture={picture} />;
}
