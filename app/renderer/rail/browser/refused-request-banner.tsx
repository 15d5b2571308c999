/*
 * Keeps the latest refusal reported for this tab and shows it until the user dismisses it, opens
 * the system browser or the tab's URL changes.
 */
import { useEffect, useState } from 'react';
import { normalizeAndValidateBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';
import type {
  BrowserTab,
  RefusedPageRequest,
} from '../../../features/browser-workspace/contract/browser-workspace';
import { REFUSAL_MESSAGES } from '../../../features/browser-workspace/contract/page-messages';
import { ErrorBanner } from '../../kit';
import { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import { usePlatform } from '../../services/platform/platform-provider';

/**
 * Shows why the built-in browser has refused a page's request, such as access to the camera, and offers to open the
 * page in the system browser.
 */
export function BlockedBrowserFeatureBanner({ tab: { tabId, url } }: { tab: BrowserTab }) {
  const { openExternal } = usePlatform();
  const [refusedRequest, setRefusedRequest] = useState<RefusedPageRequest | null>(null);
  const [page, setPage] = useState(url);
  // Resets during render instead of in an effect, so React renders again before an old refusal can
  // appear beside the new page.
  if (page !== url) {
    setPage(url);
    setRefusedRequest(null);
  }
  // Listeners hear refusals from other tabs too, hence the check of the ID. The returned function
  // unsubscribes when the tab changes.
  useEffect(
    () =>
      getBrowserWorkspacesApi()?.onWishRefused?.((refused) => {
        if (refused.tabId === tabId) setRefusedRequest(refused.wish);
      }),
    [tabId],
  );
  if (!refusedRequest) return null;
  // Stays false for anything but a download. A `blob:` download has no usable address outside its
  // page, so the button falls back to the page's URL.
  const downloadUrl =
    refusedRequest.kind === 'download' && normalizeAndValidateBrowserUrl(refusedRequest.url).url;
  return (
    <ErrorBanner
      tone="warning"
      title={REFUSAL_MESSAGES[refusedRequest.kind]}
      action={{
        label: 'Open in system browser',
        onClick: () => {
          setRefusedRequest(null);
          openExternal(downloadUrl || url);
        },
      }}
      onDismiss={() => setRefusedRequest(null)}
    />
  );
}
