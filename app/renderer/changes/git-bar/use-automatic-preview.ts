import { useEffect, useRef } from 'react';
import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';

type Previews = Pick<RuntimeHandoffView, 'cloudPreviewUrl' | 'localPreviewUrl' | 'previewAutoOpen'>;

/** Opens the chat's preview as soon as it is available. Opens each preview only once. */
export function useOpenPreviewAutomatically(
  { cloudPreviewUrl, localPreviewUrl, previewAutoOpen }: Previews,
  chatKey: string,
  open: (url: string) => Promise<unknown>,
): void {
  const offered = useRef<{ place: string; url: string } | null>(null);
  const url = cloudPreviewUrl ?? localPreviewUrl;
  useEffect(() => {
    const { current: before } = offered;
    if (url && before?.url === url && before.place === chatKey) return;
    const offer = url ? { place: chatKey, url } : null;
    offered.current = offer;
    if (!offer || !previewAutoOpen) return;
    open(offer.url).catch(() => {
      // Forgets the failed attempt, so that the next render tries again.
      if (offered.current === offer) offered.current = null;
    });
  });
}
