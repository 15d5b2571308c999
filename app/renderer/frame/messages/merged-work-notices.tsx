import { useEffect } from 'react';
import { toast } from '../../kit';
import { mergedWork } from '../../services/platform/main-process';

/**
 * Says what has come to a project's folder, or why it can't, without the user having asked for it just
 * now. What was merged before the application ended comes with the window.
 */
export function MergedWorkNotices() {
  useEffect(() => {
    // It names files and commands: whoever was looking elsewhere shall still find it.
    const show = (message: string) =>
      toast(message, { id: message, duration: Number.POSITIVE_INFINITY });
    const end = mergedWork()?.onProjectFolderNotice?.(show);
    mergedWork()
      ?.followMerges?.()
      .catch((error) => console.error('[merged-work] folders could not follow merges:', error));
    return end;
  }, []);
  return null;
}
