import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { messageOf } from '../../../../base/common/message-of';
import { runWithPauses } from '../../../../base/common/pausable-work';
import { normaliseWatchPath } from '../../../features/project-source/contract/project-watch';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { ChangeSource } from '../source/change-source';
import { type ChangeNews, gatherChangeNews } from '../source/gather-change-news';
import {
  mergeWorkingTreeDiff,
  parseWorkingTreeDiff,
  type WorkingTreeDiff,
  type WorkingTreeDiffUpdate,
} from './working-tree-diff';

export type DiffSourceMode = 'unstaged' | 'staged';

const MOST_SINGLE_FILES = 24;
const READS_AT_ONCE = 4;
const NO_PROJECT = 'Open a project to view its git diff.';
const NOT_LOADED = 'Failed to load git diff.';

export interface WorkingTreeState {
  /** Null before the first one is there, and when it can't be read. */
  diff: WorkingTreeDiff | null;
  isRefreshing: boolean;
  loadError: string | null;
  isNotARepo: boolean;
}

/** A file as git sees it now; undefined when only the whole diff can tell. */
async function readFileUpdate(
  source: ChangeSource,
  mode: DiffSourceMode,
  key: string,
): Promise<WorkingTreeDiffUpdate | undefined> {
  const status = await source.readStatus(key, mode);
  if (!status.success || status.status === 'renamed') return undefined;
  if (!status.changed) return { key, entry: null };
  const answer = await source.readFile(key, mode);
  if (!answer.success) return undefined;
  if (!answer.diff.trim()) {
    // A new folder has no diff of its own.
    return status.status === 'untracked' ? undefined : { key, entry: null };
  }
  const isUntracked = answer.untracked || status.status === 'untracked';
  const { files } = await runWithPauses(
    parseWorkingTreeDiff(answer.diff, isUntracked ? [key] : []),
  );
  const [entry, ...others] = files;
  return entry?.key === key && others.length === 0 ? { key, entry } : undefined;
}

/** Holds the diff of a checkout, and keeps it current while it is shown. */
export function createWorkingTreeLoader(source: ChangeSource | null, mode: DiffSourceMode) {
  const store = createSnapshotStore<WorkingTreeState>({
    diff: null,
    isRefreshing: source !== null,
    loadError: source ? null : NO_PROJECT,
    isNotARepo: false,
  });
  const hold = (change: Partial<WorkingTreeState>) =>
    store.publish((held) => ({ ...held, ...change }));

  const changed = new Set<string>();
  /** Whoever reads single files waits for it: what was begun before them ends before them. */
  let lastRead = Promise.resolve();
  let newestWhole = 0;

  async function readWhole(): Promise<void> {
    if (!source) return;
    const own = ++newestWhole;
    changed.clear();
    hold({ isRefreshing: true });
    const answer = await source
      .readDiff(mode)
      .catch((error) => ({ success: false as const, error: messageOf(error), code: undefined }));
    if (own !== newestWhole) return;
    if (answer.success) {
      const { diff: held } = store.getSnapshot();
      const diff = await runWithPauses(
        parseWorkingTreeDiff(answer.diff, answer.untrackedPaths, held),
      );
      if (own !== newestWhole) return;
      hold({ diff, isRefreshing: false, loadError: null, isNotARepo: false });
      return;
    }
    const isNotARepo = answer.code === 'NOT_A_REPO';
    const loadError = isNotARepo ? null : answer.error || NOT_LOADED;
    hold({ diff: null, isRefreshing: false, loadError, isNotARepo });
  }

  async function readChanged(): Promise<void> {
    const keys = [...changed];
    changed.clear();
    if (!source || keys.length === 0) return;
    const { diff } = store.getSnapshot();
    const isEnough =
      diff?.rawFallback === null &&
      keys.length <= MOST_SINGLE_FILES &&
      !diff.files.some((file) => keys.some((key) => file.key.startsWith(`${key}/`)));
    if (!isEnough) return readWhole();
    const own = newestWhole;
    hold({ isRefreshing: true });
    const updates = await mapWithConcurrency(READS_AT_ONCE, keys, (key) =>
      readFileUpdate(source, mode, key).catch(() => undefined),
    );
    if (own !== newestWhole) return;
    const known = updates.filter((update) => update !== undefined);
    if (known.length < keys.length) return readWhole();
    hold({ diff: mergeWorkingTreeDiff(diff, known), isRefreshing: false });
  }

  const load = () => {
    lastRead = readWhole();
    return lastRead;
  };
  const refreshFiles = (paths: readonly string[]) => {
    for (const path of paths.map(normaliseWatchPath)) if (path) changed.add(path);
    // A whole reading that has begun since then has seen them.
    const begun = newestWhole;
    lastRead = lastRead.then(() => (begun === newestWhole ? readChanged() : undefined));
    return lastRead;
  };

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    load,
    /** Reads these files alone, where that is enough. */
    refreshFiles,

    /** Follows the files; answers what ends that. */
    begin(): () => void {
      const firstRead = load();
      const news = gatherChangeNews(({ paths, isMore }: ChangeNews) =>
        isMore ? load() : refreshFiles(paths),
      );
      let stop = news.stop;
      source?.watch?.(news.add).then(
        (unwatch) => {
          if (news.isStopped()) return unwatch();
          stop = () => {
            news.stop();
            unwatch();
          };
          // Something may have changed before the watch stood.
          void firstRead.then(() => news.add(null));
        },
        // Then the diff is read anew only when somebody asks.
        () => {},
      );
      return () => stop();
    },
  };
}
