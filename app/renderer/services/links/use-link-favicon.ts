import { useEffect, useState } from 'react';

/** Returns the URL of the website's favicon, or null if the main process hasn't found one yet. */
export function useLinkFavicon(link: string, enabled: boolean): string | null {
  const [favicon, setFavicon] = useState<{ link: string; url: string | null }>();
  useEffect(() => {
    if (!enabled) return;
    let isCurrent = true;
    const load = async () => {
      const answer = await window.DesktopBridge?.browserWorkspace
        ?.resolveLinkFavicon?.(link)
        .catch(() => null);
      const url = answer?.success ? answer.faviconUrl : null;
      if (isCurrent) setFavicon({ link, url: url || null });
    };
    void load();
    return () => {
      isCurrent = false;
    };
  }, [link, enabled]);
  return enabled && favicon?.link === link ? favicon.url : null;
}
