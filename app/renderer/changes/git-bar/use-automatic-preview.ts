import { useEffect, useRef } from 'react';
import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';

type Previews = Pick<RuntimeHandoffView, 'cloudPreviewUrl' | 'localPreviewUrl' | 'previewAutoOpen'>;

/** Opens each of the chat's previews once, as soon as it is available. */
export function useOpenPreviewAutomatically(
  { cloudPreviewUrl, localPreviewUrl, previewAutoOpen }: Previews,
  chatKey: string,
  open: (url: string) => Promise<unknown>,
): void {
  const latestPreview = useRef<{ chatKey: string; url: string } | null>(null);
  const url = cloudPreviewUrl ?? localPreviewUrl;
  useEffect(() => {
    const previousPreview = latestPreview.current;
    const isSamePreview = previousPreview?.url === url && previousPreview?.chatKey === chatKey;
    if (url && isSamePreview) return;
    const preview = url ? { chatKey, url } : null;
    latestPreview.current = preview;
    if (!preview || !previewAutoOpen) return;
    open(preview.url).catch(() => {
      // Forget this preview after a failed attempt to open it, so that the next render tries again.
      if (latestPreview.current === preview) latestPreview.current = null;
    });
  });
}
