import { useEffect } from 'react';
import { toast } from '../../kit';
import { getMergesApi, onRuntimeConnected } from '../../services/platform/main-process';

/** Shows a message until the user closes it, because the user may need the file names and commands in it. */
const show = (message: string) =>
  toast(message, {
    id: message,
    duration: Number.POSITIVE_INFINITY,
    action: { label: 'OK', onClick() {} },
  });

/**
 * At startup and whenever the agent runtime connects, pulls newly merged commits into the project folders. Shows the
 * resulting messages as toasts.
 */
export function ProjectFolderUpdateNotices() {
  useEffect(() => {
    const applyPendingUpdates = async () => {
      try {
        await getMergesApi()?.followMerges?.();
      } catch (error) {
        console.error('[merged-work] Failed to update project folders after merges:', error);
      }
    };
    const stopNotices = getMergesApi()?.onProjectFolderNotice?.(show);
    const stopWaitingForRuntime = onRuntimeConnected(() => void applyPendingUpdates());
    void applyPendingUpdates();
    return () => {
      stopNotices?.();
      stopWaitingForRuntime?.();
    };
  }, []);
  return null;
}
