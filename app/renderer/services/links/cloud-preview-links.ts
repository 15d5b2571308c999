import { isLoopbackPreviewHost, sameLoopbackOrigin } from '../../../shared/loopback-url';
import { isCloudPreviewUrl } from './cloud-preview-hosts';
import { getCloudPreview } from './cloud-preview-registry';

export interface ResolvedPreviewLink {
  url: string;
  label: string;
}

/** Agents write this link to refer to the preview of the chat in which they are working. */
export const CLOUD_PREVIEW_LINK = '#vostrel-cloud-preview';

const LABEL = 'Open cloud preview';

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null);
const getPathWithQuery = ({ pathname, search, hash }: URL) => pathname + search + hash;

export function cloudPreviewLinkLabel(url: URL): string {
  const path = url.pathname === '/' ? url.search + url.hash : getPathWithQuery(url);
  return path ? `${LABEL} — ${path}` : LABEL;
}

/**
 * Returns the address that a link to a preview should open, with its label. Returns null if the link leads elsewhere.
 */
export function resolveCloudPreviewLink(
  conversationId: string | null,
  link: string,
): ResolvedPreviewLink | null {
  if (!conversationId) return null;
  const entry = getCloudPreview(conversationId);
  if (link === CLOUD_PREVIEW_LINK) return entry ? { url: entry.previewUrl, label: LABEL } : null;
  const url = parseUrl(link);
  if (!url) return null;
  const isCloudPreview = isCloudPreviewUrl(url);

  if (!entry) {
    if (isCloudPreview) return { url: CLOUD_PREVIEW_LINK, label: cloudPreviewLinkLabel(url) };
    const isLocalPreview = /^https?:$/.test(url.protocol) && isLoopbackPreviewHost(url.hostname);
    return isLocalPreview ? { url: link, label: 'Preview' } : null;
  }
  const preview = parseUrl(entry.previewUrl);
  const expected = parseUrl(entry.expectedUrl);
  const isThisPreview =
    isCloudPreview ||
    url.origin === preview?.origin ||
    (expected !== null && sameLoopbackOrigin(url, expected));
  if (!preview || !isThisPreview) return null;
  preview.pathname = url.pathname;
  preview.search = url.search;
  preview.hash = url.hash;
  return { url: preview.href, label: cloudPreviewLinkLabel(url) };
}
