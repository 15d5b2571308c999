import { useEffect, useState } from 'react';
import { withDeadline } from '../../../../base/common/deadline';
import { readApiError } from '../../services/session/api-error';
import { apiFetch } from '../../services/session/api-fetch';
import { tryUntilDone } from '../../services/try-until-done';

const TIMEOUT_MS = 10_000;
const AGAIN_MS = 10_000;
const IS_PICTURE = /^data:image\//;

export interface HostPicture {
  conversationId: string;
  hostUserId: string;
  viewerUserId: string;
  sourceUrl: string | null;
}

const hostAvatarCache = new Map<string, Promise<string | null>>();

const readBlobAsDataUrl = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error('Unable to read avatar image'));
    reader.readAsDataURL(blob);
  });

async function readAvatar(conversationId: string): Promise<string | null> {
  const path = `/chat/conversations/${encodeURIComponent(conversationId)}/host-avatar`;
  const picture = await withDeadline(
    async (signal) => {
      const response = await apiFetch(path, { signal });
      if (response.status >= 500) throw await readApiError(response);
      return response.ok ? response.blob() : null;
    },
    TIMEOUT_MS,
    'Avatar request timed out',
  );
  if (!picture?.type.startsWith('image/')) return null;
  const url = await readBlobAsDataUrl(picture);
  return IS_PICTURE.test(url) ? url : null;
}

/**
 * The host's picture as the cloud service gives it: its own server never hears of the viewer. Null where
 * there is none.
 */
export function fetchHostAvatar(
  conversationId: string,
  hostUserId: string,
  sourceUrl: string,
  viewerUserId: string,
): Promise<string | null> {
  const key = JSON.stringify([viewerUserId, hostUserId, sourceUrl]);
  const known = hostAvatarCache.get(key);
  if (known) return known;
  const picture = readAvatar(conversationId);
  hostAvatarCache.set(key, picture);
  const forget = () => hostAvatarCache.delete(key);
  picture.then((url) => url || forget(), forget);
  return picture;
}

/** What to show of a chat's host; null while it loads, and where there is nothing. */
export function useHostAvatarSource(picture: HostPicture): string | null {
  const { conversationId, hostUserId, sourceUrl, viewerUserId } = picture;
  const isRemote = sourceUrl !== null && /^https?:/i.test(sourceUrl) && URL.canParse(sourceUrl);
  const [loaded, setLoaded] = useState<string | null>(null);
  useEffect(() => {
    if (!isRemote) return;
    let isWanted = true;
    const stop = tryUntilDone(async () => {
      const url = await fetchHostAvatar(conversationId, hostUserId, sourceUrl, viewerUserId);
      if (isWanted) setLoaded(url);
    }, AGAIN_MS);
    return () => {
      isWanted = false;
      stop();
      setLoaded(null);
    };
  }, [isRemote, conversationId, hostUserId, sourceUrl, viewerUserId]);
  if (isRemote) return loaded;
  return sourceUrl && IS_PICTURE.test(sourceUrl) ? sourceUrl : null;
}
