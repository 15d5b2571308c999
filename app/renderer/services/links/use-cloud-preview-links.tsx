import { createContext, type ReactNode, useContext, useMemo, useSyncExternalStore } from 'react';
import {
  CLOUD_PREVIEW_LINK,
  type ResolvedPreviewLink,
  resolveCloudPreviewLink,
} from './cloud-preview-links';
import { getCloudPreviewListVersion, subscribeToCloudPreviews } from './cloud-preview-registry';

interface CloudPreviewLinkContext {
  conversationId: string | null;
  /** Opens the preview to which the clicked link leads. */
  openPreview(link: string): void;
}

const LinkContext = createContext<CloudPreviewLinkContext | null>(null);

export function CloudPreviewLinkProvider({
  conversationId,
  openPreview,
  children,
}: CloudPreviewLinkContext & { children: ReactNode }) {
  const context = useMemo(() => ({ conversationId, openPreview }), [conversationId, openPreview]);
  return <LinkContext value={context}>{children}</LinkContext>;
}

const subscribeToNothing = () => () => {};

function resolveIn(
  context: CloudPreviewLinkContext | null,
  link: string,
): ResolvedPreviewLink | null {
  if (!context?.conversationId) return null;
  const pendingLink = link === CLOUD_PREVIEW_LINK && { url: link, label: 'Open preview' };
  return resolveCloudPreviewLink(context.conversationId, link) ?? (pendingLink || null);
}

/**
 * Provides functions for links to the current chat's previews. `resolve` returns a link's URL and label, and `open`
 * opens the link.
 */
export function useCloudPreviewLinks() {
  const context = useContext(LinkContext);
  const revision = useSyncExternalStore(
    context ? subscribeToCloudPreviews : subscribeToNothing,
    () => (context ? getCloudPreviewListVersion() : 0),
  );
  return useMemo(
    () => ({
      /** Changes whenever the list of previews changes, which triggers resolving the preview links again. */
      revision,
      resolve: (link: string) => resolveIn(context, link),
      /** Opens the link if it leads to a preview. Returns false for all other links. */
      open(link: string): boolean {
        if (!context || !resolveIn(context, link)) return false;
        context.openPreview(link);
        return true;
      },
      /** The preview that belongs to the surrounding chat, or null if that chat has none. */
      current: resolveCloudPreviewLink(context?.conversationId ?? null, CLOUD_PREVIEW_LINK),
    }),
    [context, revision],
  );
}
