import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { getErrorMessage } from '../../../../base/common/message-of';
import { runWithoutBlockingEventLoop } from '../../../../base/common/pausable-work';
import { normaliseWatchPath } from '../../../features/project-source/contract/project-watch';
import { createSnapshotStore } from '../../services/snapshot-store';
import { createFileChangeBatcher, type FileChangeBatch } from '../source/batch-file-changes';
import type { ChangeSource } from '../source/change-source';
import {
  mergeWorkingTreeDiff,
  parseWorkingTreeDiff,
  type WorkingTreeDiff,
  type WorkingTreeDiffUpdate,
} from './working-tree-diff';

export type DiffSourceMode = 'unstaged' | 'staged';

const MAX_SINGLE_FILES = 24;
const MAX_CONCURRENT_READS = 4;
const NO_PROJECT = 'Open a project to view its git diff.';
const NOT_LOADED = 'Failed to load git diff.';

export interface WorkingTreeState {
  /** Null until the first diff has been read, and if it can't be read. */
  diff: WorkingTreeDiff | null;
  isRefreshing: boolean;
  loadError: string | null;
  isNotARepo: boolean;
}

/** Reads the current state of a single file. Returns undefined if the whole diff must be read instead. */
async function readFileUpdate(
  source: ChangeSource,
  mode: DiffSourceMode,
  key: string,
): Promise<WorkingTreeDiffUpdate | undefined> {
  const status = await source.readStatus(key, mode);
  if (!status.success || status.status === 'renamed') return undefined;
  if (!status.changed) return { key, entry: null };
  const response = await source.readFile(key, mode);
  if (!response.success) return undefined;
  // An untracked file always has a diff. If this one is empty, the file has changed in the meantime or can't be read.
  if (!response.diff.trim()) {
    return status.status === 'untracked' ? undefined : { key, entry: null };
  }
  const isUntracked = response.untracked || status.status === 'untracked';
  const { files } = await runWithoutBlockingEventLoop(
    parseWorkingTreeDiff(response.diff, isUntracked ? [key] : []),
  );
  const [entry] = files;
  const isOnlyThisFile = files.length === 1 && entry?.key === key;
  return isOnlyThisFile ? { key, entry } : undefined;
}

/** Stores the diff of a checkout, and keeps it up to date while it is shown. */
export function createWorkingTreeDiffLoader(source: ChangeSource | null, mode: DiffSourceMode) {
  const store = createSnapshotStore<WorkingTreeState>({
    diff: null,
    isRefreshing: source !== null,
    loadError: source ? null : NO_PROJECT,
    isNotARepo: false,
  });
  const update = (change: Partial<WorkingTreeState>) =>
    store.publish((current) => ({ ...current, ...change }));

  /** The keys of files that have changed since they were last read. */
  const changedKeys = new Set<string>();
  /** Resolves when the last read operation has ended. Changed files are read only after that. */
  let lastRead = Promise.resolve();
  let lastFullReading = 0;

  async function readAll(): Promise<void> {
    if (!source) return;
    const reading = ++lastFullReading;
    changedKeys.clear();
    update({ isRefreshing: true });
    const response = await source.readDiff(mode).catch((error) => ({
      success: false as const,
      error: getErrorMessage(error),
      code: undefined,
    }));
    if (reading !== lastFullReading) return;
    if (response.success) {
      const { diff: previousDiff } = store.getSnapshot();
      const diff = await runWithoutBlockingEventLoop(
        parseWorkingTreeDiff(response.diff, response.untrackedPaths, previousDiff),
      );
      if (reading !== lastFullReading) return;
      update({ diff, isRefreshing: false, loadError: null, isNotARepo: false });
      return;
    }
    const isNotARepo = response.code === 'NOT_A_REPO';
    const loadError = isNotARepo ? null : response.error || NOT_LOADED;
    update({ diff: null, isRefreshing: false, loadError, isNotARepo });
  }

  async function readChanged(): Promise<void> {
    const keys = [...changedKeys];
    changedKeys.clear();
    if (!source || keys.length === 0) return;
    const { diff } = store.getSnapshot();
    if (diff?.rawFallback !== null || keys.length > MAX_SINGLE_FILES) return readAll();
    const hasChangedFolder = diff.files.some((file) =>
      keys.some((key) => file.key.startsWith(`${key}/`)),
    );
    if (hasChangedFolder) return readAll();
    const fullReading = lastFullReading;
    update({ isRefreshing: true });
    const updates = await mapWithConcurrency(MAX_CONCURRENT_READS, keys, (key) =>
      readFileUpdate(source, mode, key).catch(() => undefined),
    );
    if (fullReading !== lastFullReading) return;
    const successfulUpdates = updates.filter((fileUpdate) => fileUpdate !== undefined);
    if (successfulUpdates.length < keys.length) return readAll();
    update({ diff: mergeWorkingTreeDiff(diff, successfulUpdates), isRefreshing: false });
  }

  const load = () => {
    lastRead = readAll();
    return lastRead;
  };
  const refreshFiles = (paths: readonly string[]) => {
    for (const path of paths.map(normaliseWatchPath)) {
      if (path) changedKeys.add(path);
    }
    const previousFullReading = lastFullReading;
    lastRead = lastRead.then(() =>
      previousFullReading === lastFullReading ? readChanged() : undefined,
    );
    return lastRead;
  };

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    load,
    /** Reads the diffs of the given files again, or the whole diff if it can't be updated file by file. */
    refreshFiles,

    /** Reads the diff, and keeps it up to date. Returns a function that stops this. */
    begin(): () => void {
      const firstRead = load();
      const batcher = createFileChangeBatcher(({ paths, includesUnknown }: FileChangeBatch) =>
        includesUnknown ? load() : refreshFiles(paths),
      );
      let stop = batcher.stop;
      source?.watch?.(batcher.add).then(
        (unwatch) => {
          if (batcher.isStopped()) return unwatch();
          stop = () => {
            batcher.stop();
            unwatch();
          };
          // Requests a second read of the whole diff after the first one, because files may have changed before the
          // watcher was ready.
          void firstRead.then(() => batcher.add(null));
        },
        // Ignores the error. Without a watcher, the diff is only updated on request.
        () => {},
      );
      return () => stop();
    },
  };
}
