import { createSignalWithTimeout } from '../../../../base/common/deadline';
import type { ShellImage, ShellImageDecoder } from '../../../shell';

/** The maximum size of an icon file. For icons in data URLs, it applies to the decoded content. */
export const MAX_FAVICON_BYTES = 256 * 1024;
export const MAX_FAVICON_CANDIDATES = 8;
const TIMEOUT_MS = 5000;
const ICON_SIZE = 32;

const INLINE_ICON =
  /^data:image\/[a-z\d.+-]+(?:;charset=[^;,]*)?(?<base64>;base64)?,(?<content>.*)$/is;

export interface FaviconSource {
  images: ShellImageDecoder;
  fetch: (url: string, options: RequestInit) => Promise<Response>;
}

async function normalizeFavicon(image: ShellImage): Promise<string | null> {
  if (image.isEmpty()) return null;
  return (await image.resize({ width: ICON_SIZE, height: ICON_SIZE })).toDataUrl();
}

async function loadInlineFavicon(
  address: string,
  images: ShellImageDecoder,
): Promise<string | null> {
  const { base64, content } = INLINE_ICON.exec(address)?.groups ?? {};
  if (content === undefined) return null;
  const size = base64
    ? Math.ceil(content.replace(/\s/g, '').length * 0.75)
    : Buffer.byteLength(decodeURIComponent(content));
  return size > MAX_FAVICON_BYTES ? null : normalizeFavicon(await images.decode(address));
}

/** Reads an icon. If it is too large, cancels the rest of the download and returns null. */
async function readIcon(body: ReadableStream<Uint8Array>): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_FAVICON_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

async function fetchFavicon(url: string, { images, fetch }: FaviconSource, signal: AbortSignal) {
  const response = await fetch(url, { credentials: 'omit', redirect: 'error', signal });
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    return null;
  }
  const bytes = await readIcon(response.body);
  return bytes && !signal.aborted ? normalizeFavicon(await images.decode(bytes)) : null;
}

/** Loads an icon and returns it as a data URL of a small PNG. Returns null if that fails for any reason. */
export async function loadBrowserFavicon(
  url: string,
  source: FaviconSource,
  signal?: AbortSignal,
): Promise<string | null> {
  if (signal?.aborted) return null;
  try {
    if (/^data:image\//i.test(url)) return await loadInlineFavicon(url, source.images);
    if (!/^https?:\/\//i.test(url)) return null;
    return await fetchFavicon(url, source, createSignalWithTimeout(signal, TIMEOUT_MS));
  } catch {
    return null;
  }
}

/** Returns the first icon in the page's list that can be loaded. */
export async function loadBrowserFaviconCandidates(
  urls: readonly string[],
  source: FaviconSource,
  signal: AbortSignal,
): Promise<string | null> {
  const candidates = [...new Set(urls.filter(Boolean))].slice(0, MAX_FAVICON_CANDIDATES);
  for (const url of candidates) {
    if (signal.aborted) return null;
    const icon = await loadBrowserFavicon(url, source, signal);
    if (icon) return icon;
  }
  return null;
}
