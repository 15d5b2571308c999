import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { messageOf } from '../../../../base/common/message-of';
import { readStored, windowStorage, writeStored } from '../../services/navigation/window-storage';
import { useGitContext } from '../git-context/git-context-provider';
import { useChangeSource } from '../source/change-source';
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
  /** Another one asks for the whole diff anew. */
  refreshToken?: unknown;
  /** False while nobody sees the diff: then nothing is followed. */
  isPanelActive?: boolean;
}

/** The diff of a checkout, and what one can do with its files. */
export function useWorkingTreeDiff(place: WorkingTreePlace) {
  const { refreshToken, isPanelActive = true } = place;
  const source = useChangeSource(place);
  const [mode, setMode] = useState<DiffSourceMode>('unstaged');
  const loader = useMemo(() => createWorkingTreeLoader(source, mode), [source, mode]);
  // A folder that has come back is read and followed anew.
  const { errorCode } = useGitContext();
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever changes it wants a new reading
  useEffect(
    () => (isPanelActive ? loader.begin() : undefined),
    [loader, isPanelActive, refreshToken, errorCode],
  );
  const state = useSyncExternalStore(loader.subscribe, loader.getSnapshot);

  const [collapsedFiles, setCollapsedFiles] = useState<ReadonlySet<string>>(new Set());
  const [busyFile, setBusyFile] = useState<string | null>(null);
  const [actionError, setActionError] = useState<string | null>(null);

  async function runFileAction(file: WorkingTreeDiffFile, action: 'stage' | 'revert') {
    if (!source) return;
    const path = file.newPath || file.oldPath;
    setBusyFile(file.displayPath);
    setActionError(null);
    const revertMode = file.status === 'untracked' ? 'untracked' : mode;
    const answer = await (action === 'stage'
      ? source.stage(path)
      : source.revert(path, revertMode)
    ).catch((error) => ({ success: false, error: messageOf(error) }));
    if (answer.success) await loader.refreshFiles([path]);
    else setActionError(answer.error || `Failed to ${action} ${path}.`);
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
