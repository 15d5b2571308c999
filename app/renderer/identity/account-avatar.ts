import { useEffect, useState } from 'react';
import { retryUntilSuccess } from '../services/retry-until-success';
import { readApiError } from '../services/session/api-error';
import { apiFetch } from '../services/session/api-fetch';

const RETRY_MS = 10_000;

/**
 * Images from these hosts are loaded through the cloud service, so that the hosts don't learn the user's IP address.
 */
const proxiedAvatarHosts = ['avatars.githubusercontent.com', 'lh3.googleusercontent.com'];

function isProxiedAvatarUrl(url: string): boolean {
  if (!url.startsWith('https:') || !URL.canParse(url)) return false;
  return proxiedAvatarHosts.includes(new URL(url).hostname);
}

/**
 * Returns a URL with which an image element can show the account's own image. Returns undefined while the image is
 * loading, or if there is none.
 */
export function useAccountAvatar(url: string | null | undefined): string | undefined {
  const isProxied = Boolean(url && isProxiedAvatarUrl(url));
  const [picture, setPicture] = useState<string>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: must load the image again whenever `url` changes
  useEffect(() => {
    if (!isProxied) return;
    let isWanted = true;
    let source: string | undefined;
    const load = async () => {
      const response = await apiFetch('/auth/me/avatar');
      if (response.status >= 500) throw await readApiError(response);
      if (!response.ok) return;
      const image = await response.blob();
      if (!isWanted) return;
      source = URL.createObjectURL(image);
      setPicture(source);
    };
    // Tries again without showing an error, because the person's initials are visible until the image has loaded.
    const stop = retryUntilSuccess(load, RETRY_MS);
    return () => {
      isWanted = false;
      stop();
      if (!source) return;
      URL.revokeObjectURL(source);
      setPicture(undefined);
    };
  }, [url, isProxied]);

  return isProxied ? picture : (url ?? undefined);
}
