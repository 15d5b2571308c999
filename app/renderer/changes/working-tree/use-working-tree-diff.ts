import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { messageOf } from '../../../../base/common/message-of';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { readStored, windowStorage, writeStored } from '../../services/navigation/window-storage';
import { useGitContext } from '../git-context/git-context-provider';
import { useChangeSource } from '../source/change-source';
import { whileHostIsAsked } from '../source/while-host-is-asked';
import type { DiffViewMode } from './diff-columns';
import type { WorkingTreeDiffFile } from './working-tree-diff';
import { createWorkingTreeLoader, type DiffSourceMode } from './working-tree-loader';

const VIEW_MODE_KEY = 'vostrel.diff.viewMode';

function useViewMode() {
  const storage = windowStorage('localStorage');
  const [viewMode, setViewMode] = useState<DiffViewMode>(() =>
    readStored(storage, VIEW_MODE_KEY) === 'split' ? 'split' : 'unified',
  );
  return {
    viewMode,
    setViewMode(next: DiffViewMode) {
      setViewMode(next);
      writeStored(storage, VIEW_MODE_KEY, next);
    },
  };
}

export interface WorkingTreePlace {
  projectPath: string | null;
  /** Set when the project's files lie on another computer. */
  remoteConversationId: string | null;
  /** The chat whose agent works there. */
  conversation?: Conversation | null;
  /** Another one asks for the whole diff anew. */
  refreshToken?: unknown;
  /** False while nobody sees the diff: then nothing is followed. */
  isPanelActive?: boolean;
}

/** The diff of a checkout, and what one can do with its files. */
export function useWorkingTreeDiff(place: WorkingTreePlace) {
  const { conversation, refreshToken, isPanelActive = true } = place;
  const source = useChangeSource(place);
  const [mode, setMode] = useState<DiffSourceMode>('unstaged');
  const loader = useMemo(() => createWorkingTreeLoader(source, mode), [source, mode]);
  // A folder that has come back is read and followed anew.
  const { errorCode } = useGitContext();
  // Another computer says nothing by itself: each step of the chat may have changed something there.
  const chatNews = source?.watch ? null : conversation?.updated_at;
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever changes it wants a new reading
  useEffect(
    () => (isPanelActive ? loader.begin() : undefined),
    [loader, isPanelActive, refreshToken, errorCode, chatNews],
  );
  const state = useSyncExternalStore(loader.subscribe, loader.getSnapshot);

  const [collapsedFiles, setCollapsedFiles] = useState<ReadonlySet<string>>(new Set());
  const [busyFile, setBusyFile] = useState<string | null>(null);
  const [actionError, setActionError] = useState<string | null>(null);

  async function runFileAction(file: WorkingTreeDiffFile, action: 'stage' | 'revert') {
    if (!source) return;
    const { status, oldPath, newPath } = file;
    // The new name may be the only one that has the text: it goes last.
    const paths = status === 'renamed' ? [oldPath, newPath] : [newPath || oldPath];
    setBusyFile(file.displayPath);
    setActionError(null);
    const revertMode = status === 'untracked' ? 'untracked' : mode;
    const act = (path: string) =>
      action === 'stage'
        ? source.stage(path)
        : whileHostIsAsked(conversation, source.revert(path, revertMode));
    try {
      for (const path of paths) {
        const answer = await act(path);
        if (!answer.success) throw new Error(answer.error || `Failed to ${action} ${path}.`);
      }
      await loader.refreshFiles(paths);
    } catch (error) {
      setActionError(messageOf(error));
      // It may have failed because the files are no longer as shown.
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
