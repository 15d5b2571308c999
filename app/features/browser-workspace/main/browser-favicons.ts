import type { ShellImage, ShellImages } from '../../../shell';

/** Counted on the body as it comes, or on what an address with its own content declares. */
export const MAX_FAVICON_BYTES = 256 * 1024;
export const MAX_FAVICON_CANDIDATES = 8;
const DEADLINE_MS = 5000;
const SIDE = 32;

const INLINE_ICON =
  /^data:image\/[a-z\d.+-]+(?:;charset=[^;,]*)?(?<base64>;base64)?,(?<content>.*)$/is;

export interface FaviconSource {
  images: ShellImages;
  fetch: (url: string, options: RequestInit) => Promise<Response>;
}

async function normalizeFavicon(image: ShellImage): Promise<string | null> {
  if (image.isEmpty()) return null;
  return (await image.resize({ width: SIDE, height: SIDE })).toDataUrl();
}

async function loadInlineFavicon(address: string, images: ShellImages): Promise<string | null> {
  const { base64, content } = INLINE_ICON.exec(address)?.groups ?? {};
  if (content === undefined) return null;
  const size = base64
    ? Math.ceil(content.replace(/\s/g, '').length * 0.75)
    : Buffer.byteLength(decodeURIComponent(content));
  return size > MAX_FAVICON_BYTES ? null : normalizeFavicon(await images.decode(address));
}

/** Null when there is more than an icon needs. Leaving the loop releases the rest. */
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

/** A small PNG as a data address, or null: for an icon nothing is worth an error. */
export async function loadBrowserFavicon(
  url: string,
  source: FaviconSource,
  signal?: AbortSignal,
): Promise<string | null> {
  if (signal?.aborted) return null;
  try {
    if (/^data:image\//i.test(url)) return await loadInlineFavicon(url, source.images);
    if (!/^https?:\/\//i.test(url)) return null;
    const deadline = AbortSignal.timeout(DEADLINE_MS);
    const either = signal ? AbortSignal.any([signal, deadline]) : deadline;
    return await fetchFavicon(url, source, either);
  } catch {
    return null;
  }
}

/** The first usable icon of those that a page announces. */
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
