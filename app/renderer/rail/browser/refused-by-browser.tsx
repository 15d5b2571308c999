import { useEffect, useState } from 'react';
import { normalizeAndValidateBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';
import type { BrowserTab } from '../../../features/browser-workspace/contract/browser-workspace';
import { ErrorBanner } from '../../kit';
import { browserWorkspaces } from '../../services/platform/main-process';
import { usePlatform } from '../../services/platform/platform-provider';

/** Says why nothing comes of a download or a window, and leads to where it does. */
export function RefusedByBrowser({ tab: { tabId, url } }: { tab: BrowserTab }) {
  const { openExternal } = usePlatform();
  /** The file's address; empty for a window, which could not report back to the page from outside. */
  const [file, setFile] = useState<string | null>(null);
  useEffect(
    () =>
      browserWorkspaces()?.onDownloadRefused?.((refused) => {
        if (refused.tabId === tabId) setFile(refused.url);
      }),
    [tabId],
  );
  useEffect(
    () =>
      browserWorkspaces()?.onWindowRefused?.((refused) => {
        if (refused.tabId === tabId) setFile('');
      }),
    [tabId],
  );
  if (file === null) return null;
  // What a page has made itself is known to that page alone.
  const address = normalizeAndValidateBrowserUrl(file).url || url;
  return (
    <ErrorBanner
      tone="warning"
      title={
        file
          ? 'Pages here can’t download files.'
          : 'Pages here can’t open windows, as for a sign-in.'
      }
      action={{
        label: 'Open in system browser',
        onClick: () => {
          setFile(null);
          openExternal(address);
        },
      }}
      onDismiss={() => setFile(null)}
    />
  );
}
