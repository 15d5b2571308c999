import { useEffect, useEffectEvent } from 'react';
import { usePlatform } from '../../services/platform/platform-provider';
import type { PlatformService } from '../../services/platform/platform-service';

const RETRY_DELAY_MS = 250;

/**
 * Watches a file, and calls `onChange` whenever the file may have changed. If the watch stops unexpectedly, it is
 * restarted once. Another restart is only possible after the file has changed, which prevents endless attempts.
 */
export function watchFileWithRetry(
  platform: Pick<PlatformService, 'watchFile'>,
  path: string,
  onChange: () => void,
): () => void {
  let isWanted = true;
  let mayRetry = true;
  let stop = () => {};
  let retry: ReturnType<typeof setTimeout> | undefined;

  const open = async () => {
    retry = undefined;
    const stopWatch = await platform.watchFile(path, (event) => {
      if (!isWanted) return;
      if (event.kind === 'change') mayRetry = true;
      else {
        console.warn(`File watch stopped for ${path}: ${event.error || 'Unknown error'}`);
        stop();
        openLater();
      }
      onChange();
    });
    if (!isWanted) return stopWatch();
    stop = stopWatch;
    onChange();
  };
  const tryToOpen = () =>
    open().catch((error) => {
      console.warn(`Failed to watch file ${path}:`, error);
      openLater();
    });
  const openLater = () => {
    if (!isWanted || !mayRetry || retry) return;
    mayRetry = false;
    retry = setTimeout(tryToOpen, RETRY_DELAY_MS);
  };

  void tryToOpen();
  return () => {
    isWanted = false;
    clearTimeout(retry);
    stop();
  };
}

/** Calls `onChange` when a file may have changed. Watches nothing if the path is null. */
export function useFileWatch(path: string | null, onChange: () => void): void {
  const platform = usePlatform();
  const changed = useEffectEvent(onChange);
  useEffect(
    () => (path ? watchFileWithRetry(platform, path, () => changed()) : undefined),
    [platform, path],
  );
}
