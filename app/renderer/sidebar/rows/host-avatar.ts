/*
 * Finds an image source for a chat host's avatar. An embedded image is used as it is, while a web
 * address is loaded through the cloud service and turned into a data URL. `useHostAvatarSource`
 * repeats failed loads, and `fetchHostAvatar` shares one request among the rows that need the same
 * picture.
 */
import { useEffect, useState } from 'react';
import { withDeadline } from '../../../../base/common/deadline';
import { retryUntilSuccess } from '../../services/retry-until-success';
import { readApiError } from '../../services/session/api-error';
import { apiFetch } from '../../services/session/api-fetch';

const TIMEOUT_MS = 10_000;
const RETRY_DELAY_MS = 10_000;
const IMAGE_DATA_URL = /^data:image\//;

export interface HostPicture {
  conversationId: string;
  hostUserId: string;
  viewerUserId: string;
  sourceUrl: string | null;
}

/**
 * Holds promises rather than finished pictures, so that rows that ask at the same time wait for
 * the same request.
 */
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
      // A server error throws, so the caller can try again. Other unsuccessful answers, such as
      // 404, count as having no avatar.
      if (response.status >= 500) throw await readApiError(response);
      return response.ok ? response.blob() : null;
    },
    TIMEOUT_MS,
    'Avatar request timed out',
  );
  // This also covers a null picture, because the optional chain then gives undefined.
  if (!picture?.type.startsWith('image/')) return null;
  const url = await readBlobAsDataUrl(picture);
  return IMAGE_DATA_URL.test(url) ? url : null;
}

/**
 * Loads the avatar of a chat's host. The request goes through the cloud service, so that the server with the image
 * learns nothing about the user. Returns null if there is no avatar.
 */
export function fetchHostAvatar(
  conversationId: string,
  hostUserId: string,
  sourceUrl: string,
  viewerUserId: string,
): Promise<string | null> {
  // The chat isn't part of the key, so a host's picture is loaded once for several chats, through
  // the chat that asks first. A changed address gives a new key.
  const key = JSON.stringify([viewerUserId, hostUserId, sourceUrl]);
  const cachedAvatar = hostAvatarCache.get(key);
  if (cachedAvatar) return cachedAvatar;
  const picture = readAvatar(conversationId);
  hostAvatarCache.set(key, picture);
  const forget = () => void hostAvatarCache.delete(key);
  // Forgets the entry after null and after an error, so that a later call makes a new request. The
  // rejection is handled on this branch only, and the returned promise still rejects for the
  // caller.
  picture.then((url) => {
    if (!url) forget();
  }, forget);
  return picture;
}

/** Returns the address of the host's avatar, or null while it is loading or if there is none. */
export function useHostAvatarSource(picture: HostPicture): string | null {
  const { conversationId, hostUserId, sourceUrl, viewerUserId } = picture;
  // An address that begins with http but can't be parsed isn't requested. It isn't an embedded
  // image either, so the hook returns null.
  const isRemote = sourceUrl !== null && /^https?:/i.test(sourceUrl) && URL.canParse(sourceUrl);
  const [loaded, setLoaded] = useState<string | null>(null);
  useEffect(() => {
    if (!isRemote) return;
    let isActive = true;
    const stop = retryUntilSuccess(async () => {
      const url = await fetchHostAvatar(conversationId, hostUserId, sourceUrl, viewerUserId);
      if (isActive) setLoaded(url);
    }, RETRY_DELAY_MS);
    // Runs when the host or address changes too. The flag keeps a late answer from being stored,
    // and the reset keeps the previous host's picture from appearing for the next one.
    return () => {
      isActive = false;
      stop();
      setLoaded(null);
    };
  }, [isRemote, conversationId, hostUserId, sourceUrl, viewerUserId]);
  if (isRemote) return loaded;
  return sourceUrl && IMAGE_DATA_URL.test(sourceUrl) ? sourceUrl : null;
}
