import { type ReactNode, useCallback } from 'react';
import { isLoopbackUrl } from '../../../shared/loopback-url';
import { usePlatform } from '../platform/platform-provider';
import { CLOUD_PREVIEW_LINK, resolveCloudPreviewLink } from './cloud-preview-links';
import { getCloudPreview } from './cloud-preview-registry';
import { CloudPreviewLinkProvider } from './use-cloud-preview-links';

const RUNS_ELSEWHERE = 'This page can only be opened on the computer where the chat runs.';
const NOT_RUNNING = 'This preview is not running. Ask the agent to start it.';

interface PreviewLinkHandlerProps {
  conversationId: string | null;
  /** Whether the chat's agents run on another computer. If so, links to `localhost` don't work here. */
  isChatOnOtherComputer: boolean;
  /** Opens a page in the browser next to the chat. Returns false if the chat has no browser. */
  openPage(url: string): Promise<boolean>;
  /** For a chat in the cloud: finds and opens its preview. Returns the preview's address, or null if there is none. */
  findCloudPreview?(): Promise<string | null>;
  onError(message: string): void;
  children: ReactNode;
}

/** Makes links to a chat's previews open in the browser next to the chat. */
export function PreviewLinkHandler({
  conversationId,
  isChatOnOtherComputer,
  openPage,
  findCloudPreview,
  onError,
  children,
}: PreviewLinkHandlerProps) {
  const { openExternal } = usePlatform();
  const openPreview = useCallback(
    async (link: string) => {
      if (findCloudPreview && !getCloudPreview(conversationId ?? '')) {
        // `findCloudPreview` also opens the preview, so there is nothing more to do if it returns a URL.
        const cloudUrl = await findCloudPreview();
        if (cloudUrl === null) onError(NOT_RUNNING);
        return;
      }
      const preview = resolveCloudPreviewLink(conversationId, link);
      if (!preview) return;
      // This placeholder is returned instead of an address if the chat has no running preview.
      if (preview.url === CLOUD_PREVIEW_LINK) return onError(NOT_RUNNING);
      const isLocal = isLoopbackUrl(preview.url);
      // The preview runs on another computer, so its `localhost` address would lead to something else here.
      if (isLocal && isChatOnOtherComputer) return onError(RUNS_ELSEWHERE);
      try {
        const isOpened = await openPage(preview.url);
        if (!isOpened) openExternal(preview.url);
      } catch (error) {
        onError((error as Error).message);
      }
    },
    [conversationId, isChatOnOtherComputer, openPage, findCloudPreview, openExternal, onError],
  );
  return (
    <CloudPreviewLinkProvider conversationId={conversationId} openPreview={openPreview}>
      {children}
    </CloudPreviewLinkProvider>
  );
}
