import { useEffect, useState } from 'react';
import { normalizeAndValidateBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';
import type {
  BrowserTab,
  RefusedWish,
} from '../../../features/browser-workspace/contract/browser-workspace';
import { ErrorBanner } from '../../kit';
import { browserWorkspaces } from '../../services/platform/main-process';
import { usePlatform } from '../../services/platform/platform-provider';

const REFUSALS: Record<RefusedWish['kind'], string> = {
  download: 'Pages here can’t download files.',
  window: 'Pages here can’t open windows, as for a sign-in.',
  recording: 'Pages here can’t use the camera or the microphone.',
  printing: 'Pages here can’t be printed.',
  program: 'Pages here can’t open other programs.',
};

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
