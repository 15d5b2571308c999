import { useEffect } from 'react';
import { toast } from '../../kit';
import { mergedWork, onRuntimeConnected } from '../../services/platform/main-process';

/** It names files and commands: it stays until it was read. */
const show = (message: string) =>
  toast(message, {
    id: message,
    duration: Number.POSITIVE_INFINITY,
    action: { label: 'OK', onClick() {} },
  });

/**
 * Says what has come to a project's folder, or why it can't, without the user having asked for it just
 * now. What was merged before the application ended comes with the window, and what was merged while the
 * connection broke with the next one.
 */
export function MergedWorkNotices() {
  useEffect(() => {
    const follow = () =>
      void mergedWork()
        ?.followMerges?.()
        .catch((error) => console.error('[merged-work] folders could not follow merges:', error));
    const ends = [mergedWork()?.onProjectFolderNotice?.(show), onRuntimeConnected(follow)];
    follow();
    return () => {
      for (const end of ends) end?.();
    };
  }, []);
  return null;
}
