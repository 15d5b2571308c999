import { isLoopbackPreviewHost, sameLoopbackOrigin } from '../../../shared/loopback-url';
import { isCloudPreviewUrl } from './cloud-preview-hosts';
import { type CloudPreviewEntry, getCloudPreview } from './cloud-preview-registry';

export interface ResolvedPreviewLink {
  url: string;
  /** The text of the link. Null for a local address, which is shown as it was written. */
  label: string | null;
}

/** The link by which agents refer to the preview of their own chat. */
export const CLOUD_PREVIEW_LINK = '#vostrel-cloud-preview';

const LABEL = 'Open cloud preview';

const parseUrl = (text: string) => (URL.canParse(text) ? new URL(text) : null);
const getPathWithQuery = ({ pathname, search, hash }: URL) => pathname + search + hash;

export function cloudPreviewLinkLabel(url: URL): string {
  const path = url.pathname === '/' ? url.search + url.hash : getPathWithQuery(url);
  return path ? `${LABEL} — ${path}` : LABEL;
}

/**
 * If the link leads to a page of the chat's preview, returns the page's public address. Returns null for all other
 * links.
 */
function resolveInPreview(url: URL, preview: CloudPreviewEntry): ResolvedPreviewLink | null {
  const publicUrl = parseUrl(preview.previewUrl);
  const urlInSandbox = parseUrl(preview.expectedUrl);
  const isThisPreview =
    isCloudPreviewUrl(url) ||
    url.origin === publicUrl?.origin ||
    (urlInSandbox !== null && sameLoopbackOrigin(url, urlInSandbox));
  if (!publicUrl || !isThisPreview) return null;
  publicUrl.pathname = url.pathname;
  publicUrl.search = url.search;
  publicUrl.hash = url.hash;
  const isLocal = isLoopbackPreviewHost(url.hostname);
  return { url: publicUrl.href, label: isLocal ? null : cloudPreviewLinkLabel(url) };
}

/** Resolves a link in a chat for which no cloud preview is known. */
function resolveWithoutPreview(url: URL, link: string): ResolvedPreviewLink | null {
  if (isCloudPreviewUrl(url)) return { url: CLOUD_PREVIEW_LINK, label: cloudPreviewLinkLabel(url) };
  const isLocalPreview = /^https?:$/.test(url.protocol) && isLoopbackPreviewHost(url.hostname);
  return isLocalPreview ? { url: link, label: null } : null;
}

/** If the link leads to a preview, returns the address to open and a label. Returns null for all other links. */
export function resolveCloudPreviewLink(
  conversationId: string | null,
  link: string,
): ResolvedPreviewLink | null {
  if (!conversationId) return null;
  const preview = getCloudPreview(conversationId);
  if (link === CLOUD_PREVIEW_LINK) {
    return preview ? { url: preview.previewUrl, label: LABEL } : null;
  }
  const url = parseUrl(link);
  if (!url) return null;
  return preview ? resolveInPreview(url, preview) : resolveWithoutPreview(url, link);
}
