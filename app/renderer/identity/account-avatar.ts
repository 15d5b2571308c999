import { useEffect, useState } from 'react';
import { readApiError } from '../services/session/api-error';
import { apiFetch } from '../services/session/api-fetch';
import { tryUntilDone } from '../services/try-until-done';

const AGAIN_MS = 10_000;

/** Their pictures come through the cloud service: these hosts don't hear where a user is at work. */
const proxiedAvatarHosts = ['avatars.githubusercontent.com', 'lh3.googleusercontent.com'];

function isProxiedAvatarUrl(url: string): boolean {
  if (!url.startsWith('https:') || !URL.canParse(url)) return false;
  return proxiedAvatarHosts.includes(new URL(url).hostname);
}

/** The source of the account's own picture; none while it loads or where there is none. */
export function useAccountAvatar(url: string | null | undefined): string | undefined {
  const isProxied = Boolean(url && isProxiedAvatarUrl(url));
  const [picture, setPicture] = useState<string>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another address is another picture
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
    // The initials stand there meanwhile, and stay where there is no picture.
    const stop = tryUntilDone(load, AGAIN_MS);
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
