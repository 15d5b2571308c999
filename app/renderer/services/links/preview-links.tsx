import { type ReactNode, useCallback } from 'react';
import { isLoopbackUrl } from '../../../shared/loopback-url';
import { usePlatform } from '../platform/platform-provider';
import { resolveCloudPreviewLink } from './cloud-preview-links';
import { CloudPreviewLinkProvider } from './use-cloud-preview-links';

const RUNS_ELSEWHERE =
  'This page runs on the computer where the chat works. It can only be opened there.';

interface PreviewLinksProps {
  conversationId: string | null;
  /** The chat works on another computer: what runs there has no address here. */
  isElsewhere: boolean;
  /** Shows a page in the browser beside the chat; answers false when the chat has none. */
  openPage(url: string): Promise<boolean>;
  onError(message: string): void;
  children: ReactNode;
}

/** Leads links to what runs on this computer into the browser beside the chat. */
export function PreviewLinks({
  conversationId,
  isElsewhere,
  openPage,
  onError,
  children,
}: PreviewLinksProps) {
  const { openExternal } = usePlatform();
  const openPreview = useCallback(
    async (link: string) => {
      const preview = resolveCloudPreviewLink(conversationId, link);
      if (!preview) return;
      const isLocal = isLoopbackUrl(preview.url);
      // The same address here would show something else, or nothing.
      if (isLocal && isElsewhere) return onError(RUNS_ELSEWHERE);
      try {
        if (!isLocal || !(await openPage(preview.url))) openExternal(preview.url);
      } catch (error) {
        onError((error as Error).message);
      }
    },
    [conversationId, isElsewhere, openPage, openExternal, onError],
  );
  return (
    <CloudPreviewLinkProvider conversationId={conversationId} openPreview={openPreview}>
      {children}
    </CloudPreviewLinkProvider>
  );
}
