import { useEffect, useState } from 'react';
import { normalizeAndValidateBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';
import type { BrowserTab } from '../../../features/browser-workspace/contract/browser-workspace';
import { ErrorBanner } from '../../kit';
import { browserWorkspaces } from '../../services/platform/main-process';
import { usePlatform } from '../../services/platform/platform-provider';

/** Says why nothing comes of a download, and leads to where it does. */
export function RefusedDownload({ tab: { tabId, url } }: { tab: BrowserTab }) {
  const { openExternal } = usePlatform();
  const [file, setFile] = useState<string | null>(null);
  useEffect(
    () =>
      browserWorkspaces()?.onDownloadRefused?.((refused) => {
        if (refused.tabId === tabId) setFile(refused.url);
      }),
    [tabId],
  );
  if (file === null) return null;
  // What a page has made itself is known to that page alone.
  const address = normalizeAndValidateBrowserUrl(file).url || url;
  return (
    <ErrorBanner
      tone="warning"
      title="Pages here can’t download files."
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
