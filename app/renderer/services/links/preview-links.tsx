import { type ReactNode, useCallback } from 'react';
import { isLoopbackUrl } from '../../../shared/loopback-url';
import { usePlatform } from '../platform/platform-provider';
import { CLOUD_PREVIEW_LINK, resolveCloudPreviewLink } from './cloud-preview-links';
import { cloudPreviewOf } from './cloud-preview-registry';
import { CloudPreviewLinkProvider } from './use-cloud-preview-links';

const RUNS_ELSEWHERE =
  'This page runs on the computer where the chat works. It can only be opened there.';
const GONE = 'This preview is not running now.';

interface PreviewLinksProps {
  conversationId: string | null;
  /** The chat works on another computer: what runs there has no address here. */
  isElsewhere: boolean;
  /** Shows a page in the browser beside the chat; answers false when the chat has none. */
  openPage(url: string): Promise<boolean>;
  /**
   * Of a chat that works in the cloud: looks for what it runs there, which then opens by itself, and
   * answers its address.
   */
  findCloudPreview?(): Promise<string | null>;
  onError(message: string): void;
  children: ReactNode;
}

/** Leads links to what a chat runs into the browser beside it. */
export function PreviewLinks({
  conversationId,
  isElsewhere,
  openPage,
  findCloudPreview,
  onError,
  children,
}: PreviewLinksProps) {
  const { openExternal } = usePlatform();
  const openPreview = useCallback(
    async (link: string) => {
      if (findCloudPreview && !cloudPreviewOf(conversationId ?? '')) {
        if ((await findCloudPreview()) === null) onError(GONE);
        return;
      }
      const preview = resolveCloudPreviewLink(conversationId, link);
      if (!preview) return;
      if (preview.url === CLOUD_PREVIEW_LINK) return onError(GONE);
      const isLocal = isLoopbackUrl(preview.url);
      // The same address here would show something else, or nothing.
      if (isLocal && isElsewhere) return onError(RUNS_ELSEWHERE);
      try {
        if (!(await openPage(preview.url))) openExternal(preview.url);
      } catch (error) {
        onError((error as Error).message);
      }
    },
    [conversationId, isElsewhere, openPage, findCloudPreview, openExternal, onError],
  );
  return (
    <CloudPreviewLinkProvider conversationId={conversationId} openPreview={openPreview}>
      {children}
    </CloudPreviewLinkProvider>
  );
}
