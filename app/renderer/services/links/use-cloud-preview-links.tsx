import { createContext, type ReactNode, useContext, useMemo, useSyncExternalStore } from 'react';
import {
  CLOUD_PREVIEW_LINK,
  type ResolvedPreviewLink,
  resolveCloudPreviewLink,
} from './cloud-preview-links';
import { cloudPreviewRevision, subscribeToCloudPreviews } from './cloud-preview-registry';

interface CloudPreviewLinkContext {
  conversationId: string | null;
  /** Takes the link that was clicked. */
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
  const isWaiting = link === CLOUD_PREVIEW_LINK && { url: link, label: 'Open preview' };
  return resolveCloudPreviewLink(context.conversationId, link) ?? (isWaiting || null);
}

/** Draws and opens the preview links of the conversation around it. */
export function useCloudPreviewLinks() {
  const context = useContext(LinkContext);
  const revision = useSyncExternalStore(
    context ? subscribeToCloudPreviews : subscribeToNothing,
    () => (context ? cloudPreviewRevision() : 0),
  );
  return useMemo(
    () => ({
      revision,
      resolve: (link: string) => resolveIn(context, link),
      /** Answers whether the link was one of a preview. */
      open(link: string): boolean {
        if (!context || !resolveIn(context, link)) return false;
        context.openPreview(link);
        return true;
      },
      current: resolveCloudPreviewLink(context?.conversationId ?? null, CLOUD_PREVIEW_LINK),
    }),
    [context, revision],
  );
}
