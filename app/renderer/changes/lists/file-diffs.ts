import { withDeadline } from '../../../../base/common/deadline';
import { runWithoutBlocking } from '../../../../base/common/pausable-work';
import { type FileDiff, fileDiffFromText } from '../diff/changed-file';
import type { ChangeSource } from '../source/change-source';
import { layOutLongFile } from '../working-tree/diff-columns';
import type { FileChangeEntry } from './change-sets';
import { type ChangesPerformanceEvent, timeChangesLoad } from './changes-performance';

const MAX_FILES = 32;
const MAX_BYTES = 8 * 1024 * 1024;
const TIMEOUT_MS = 15_000;

type WantedFile = Pick<FileChangeEntry, 'path' | 'oldPath' | 'status' | 'mode' | 'version'>;

/** Returns a key that identifies a file, independent of its content. */
const getFileIdentity = (source: ChangeSource, { mode, path, oldPath }: WantedFile): string =>
  JSON.stringify([source.key, mode, path, oldPath ?? '']);

/** Returns a key that identifies the current version of a file. */
export const fileDiffKey = (source: ChangeSource, entry: WantedFile): string =>
  `${getFileIdentity(source, entry)} ${entry.version ?? 'unknown'}`;

const getByteSize = ({ patch, path }: FileDiff): number => 2 * (patch.length + path.length);

/**
 * Creates a cache for the diffs of single files. It contains the most recently used ones, with only one version of each
 * file.
 */
export function createFileDiffs() {
  /** Sorted by their last use, beginning with the oldest. */
  const kept = new Map<string, { identity: string; file: FileDiff }>();
  const underWay = new Map<string, Promise<FileDiff | null>>();

  function keep(key: string, identity: string, file: FileDiff): void {
    for (const [oldKey, old] of kept) if (old.identity === identity) kept.delete(oldKey);
    kept.set(key, { identity, file });
    let bytes = [...kept.values()].reduce((sum, entry) => sum + getByteSize(entry.file), 0);
    for (const [oldKey, old] of kept) {
      if (kept.size <= MAX_FILES && bytes <= MAX_BYTES) break;
      kept.delete(oldKey);
      bytes -= getByteSize(old.file);
    }
  }

  function find(key: string): FileDiff | null {
    const entry = kept.get(key);
    if (!entry) return null;
    kept.delete(key);
    kept.set(key, entry);
    return entry.file;
  }

  async function read(source: ChangeSource, entry: WantedFile): Promise<FileDiff> {
    const answer = await source.readFile(entry.path, entry.mode, entry.oldPath);
    if (!answer.success) throw new Error(answer.error || 'Could not load this file diff.');
    const file = await runWithoutBlocking(fileDiffFromText(answer.diff, entry));
    await runWithoutBlocking(layOutLongFile(file.hunks));
    return file;
  }

  return {
    find,

    /**
     * Returns a file's diff. Simultaneous calls share one request. Resolves to null if `abandon` was called in the
     * meantime.
     */
    load(
      source: ChangeSource,
      entry: WantedFile,
      scenario: ChangesPerformanceEvent['scenario'] = 'cold-open',
    ): Promise<FileDiff | null> {
      const key = fileDiffKey(source, entry);
      const known = find(key);
      if (known) return Promise.resolve(known);
      const shared = underWay.get(key);
      if (shared) return shared;
      const phase = source.isRemote ? 'host' : 'git';
      const isWanted = () => underWay.get(key) === reading;
      const reading: Promise<FileDiff | null> = timeChangesLoad(
        { scenario, phase, source: source.key },
        () => read(source, entry),
      )
        .then((file) => {
          if (!isWanted()) return null;
          keep(key, getFileIdentity(source, entry), file);
          return file;
        })
        .finally(() => {
          if (isWanted()) underWay.delete(key);
        });
      underWay.set(key, reading);
      return reading;
    },

    /** Ignores the result of the current request for this diff. The next call of `load` starts a new one. */
    abandon(source: ChangeSource, entry: WantedFile): void {
      underWay.delete(fileDiffKey(source, entry));
    },
  };
}

export const fileDiffs = createFileDiffs();

/** Rejects if the diff isn't loaded within 15 seconds. */
export const withFileDiffTimeout = <Result>(loading: Promise<Result>): Promise<Result> =>
  withDeadline(() => loading, TIMEOUT_MS, 'The file diff timed out. Select the file to retry.');
