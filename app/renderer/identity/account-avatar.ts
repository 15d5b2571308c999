import { useEffect, useState } from 'react';
import { apiFetch } from '../services/session/api-fetch';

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
      if (!response.ok) return;
      const image = await response.blob();
      if (!isWanted) return;
      source = URL.createObjectURL(image);
      setPicture(source);
    };
    // The initials stand there meanwhile, and stay.
    load().catch(() => {});
    return () => {
      isWanted = false;
      if (!source) return;
      URL.revokeObjectURL(source);
      setPicture(undefined);
    };
  }, [url, isProxied]);

  return isProxied ? picture : (url ?? undefined);
}
