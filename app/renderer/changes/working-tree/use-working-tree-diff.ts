import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';
import { useGitContext } from '../git-context/git-context-provider';
import { useChangeSource } from '../source/change-source';
import { showHostApprovalNoticeIfSlow } from '../source/host-approval-notice';
import type { DiffViewMode } from './diff-columns';
import type { WorkingTreeDiffFile } from './working-tree-diff';
import { createWorkingTreeDiffLoader, type DiffSourceMode } from './working-tree-loader';

const VIEW_MODE_KEY = 'vostrel.diff.viewMode';

function useViewMode() {
  const storage = getWindowStorage('localStorage');
  const [viewMode, setViewMode] = useState<DiffViewMode>(() =>
    readStoredText(storage, VIEW_MODE_KEY) === 'split' ? 'split' : 'unified',
  );
  return {
    viewMode,
    setViewMode(next: DiffViewMode) {
      setViewMode(next);
      writeStoredText(storage, VIEW_MODE_KEY, next);
    },
  };
}

export interface WorkingTreePlace {
  projectPath: string | null;
  /** The ID of the chat if its files are on another computer, and null otherwise. */
  remoteConversationId: string | null;
  /** The chat whose agent works in the checkout. */
  conversation?: Conversation | null;
  /** If this value changes, the whole diff is read again. */
  refreshToken?: unknown;
  /** Whether the diff is visible. Otherwise, it isn't updated. */
  isPanelActive?: boolean;
}

/** Returns the diff of a checkout, with functions that stage and revert its files. */
export function useWorkingTreeDiff(checkoutPlace: WorkingTreePlace) {
  const { conversation, refreshToken, isPanelActive = true } = checkoutPlace;
  const source = useChangeSource(checkoutPlace);
  const [mode, setMode] = useState<DiffSourceMode>('unstaged');
  const loader = useMemo(() => createWorkingTreeDiffLoader(source, mode), [source, mode]);
  const { errorCode } = useGitContext();
  // Files on another computer can't be watched, so the diff is read again whenever the chat is updated.
  const chatUpdatedAt = source?.watch ? null : conversation?.updated_at;
  // biome-ignore lint/correctness/useExhaustiveDependencies: must also read again when the other values change
  useEffect(
    () => (isPanelActive ? loader.begin() : undefined),
    [loader, isPanelActive, refreshToken, errorCode, chatUpdatedAt],
  );
  const state = useSyncExternalStore(loader.subscribe, loader.getSnapshot);

  const [collapsedFiles, setCollapsedFiles] = useState<ReadonlySet<string>>(new Set());
  const [busyFile, setBusyFile] = useState<string | null>(null);
  const [actionError, setActionError] = useState<string | null>(null);

  async function runFileAction(file: WorkingTreeDiffFile, action: 'stage' | 'revert') {
    if (!source) return;
    const { status, oldPath, newPath } = file;
    // For a renamed file, the old path must be restored first, because reverting the new path can delete the file.
    const paths = status === 'renamed' ? [oldPath, newPath] : [newPath || oldPath];
    setBusyFile(file.displayPath);
    setActionError(null);
    const revertMode = status === 'untracked' ? 'untracked' : mode;
    const runAction = (path: string) =>
      action === 'stage'
        ? source.stage(path)
        : showHostApprovalNoticeIfSlow(conversation, source.revert(path, revertMode));
    try {
      for (const path of paths) {
        const response = await runAction(path);
        if (!response.success) throw new Error(response.error || `Failed to ${action} ${path}.`);
      }
      await loader.refreshFiles(paths);
    } catch (error) {
      setActionError(getErrorMessage(error));
      // The action may have failed because the file has changed meanwhile. If no watcher reports that, the diff must be
      // read again.
      if (!source.watch) void loader.load();
    }
    setBusyFile(null);
  }

  return {
    ...state,
    mode,
    setMode,
    ...useViewMode(),
    collapsedFiles,
    toggleCollapse: (displayPath: string) =>
      setCollapsedFiles((collapsed) => {
        const next = new Set(collapsed);
        if (!next.delete(displayPath)) next.add(displayPath);
        return next;
      }),
    busyFile,
    actionError,
    load: loader.load,
    dismissActionError: () => setActionError(null),
    runFileAction,
  };
}

export type WorkingTreeDiffState = ReturnType<typeof useWorkingTreeDiff>;
