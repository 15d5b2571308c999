import { useEffect, useState } from 'react';
import { normalizeAndValidateBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';
import type {
  BrowserTab,
  RefusedWish,
} from '../../../features/browser-workspace/contract/browser-workspace';
import { REFUSALS } from '../../../features/browser-workspace/contract/page-notices';
import { ErrorBanner } from '../../kit';
import { browserWorkspaces } from '../../services/platform/main-process';
import { usePlatform } from '../../services/platform/platform-provider';

/** Says why nothing comes of what the page wanted, and leads to where it does. */
export function RefusedByBrowser({ tab: { tabId, url } }: { tab: BrowserTab }) {
  const { openExternal } = usePlatform();
  const [wish, setWish] = useState<RefusedWish | null>(null);
  const [page, setPage] = useState(url);
  if (page !== url) {
    setPage(url);
    setWish(null);
  }
  useEffect(
    () =>
      browserWorkspaces()?.onWishRefused?.((refused) => {
        if (refused.tabId === tabId) setWish(refused.wish);
      }),
    [tabId],
  );
  if (!wish) return null;
  // A window could not report back to the page from outside, and what a page has made itself is known to
  // that page alone.
  const file = wish.kind === 'download' && normalizeAndValidateBrowserUrl(wish.url).url;
  return (
    <ErrorBanner
      tone="warning"
      title={REFUSALS[wish.kind]}
      action={{
        label: 'Open in system browser',
        onClick: () => {
          setWish(null);
          openExternal(file || url);
        },
      }}
      onDismiss={() => setWish(null)}
    />
  );
}
