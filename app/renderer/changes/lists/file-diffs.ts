import { withDeadline } from '../../../../base/common/deadline';
import { runWithoutBlockingEventLoop } from '../../../../base/common/pausable-work';
import { type FileDiff, fileDiffFromText } from '../diff/changed-file';
import type { ChangeSource } from '../source/change-source';
import { prepareLongFileColumns } from '../working-tree/diff-columns';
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
export function createFileDiffCache() {
  /** Sorted by last use: the least recently used diff comes first. */
  const cache = new Map<string, { identity: string; file: FileDiff }>();
  /** The requests in progress, by the key of the diff. */
  const requests = new Map<string, Promise<FileDiff | null>>();

  function store(key: string, identity: string, file: FileDiff): void {
    for (const [otherKey, entry] of cache) {
      if (entry.identity === identity) cache.delete(otherKey);
    }
    cache.set(key, { identity, file });

    let bytes = [...cache.values()].reduce((sum, entry) => sum + getByteSize(entry.file), 0);
    for (const [oldestKey, oldest] of cache) {
      if (cache.size <= MAX_FILES && bytes <= MAX_BYTES) break;
      cache.delete(oldestKey);
      bytes -= getByteSize(oldest.file);
    }
  }

  function find(key: string): FileDiff | null {
    const entry = cache.get(key);
    if (!entry) return null;
    // Delete the entry before adding it again at the end, because a full cache evicts its first entries.
    cache.delete(key);
    cache.set(key, entry);
    return entry.file;
  }

  async function read(source: ChangeSource, entry: WantedFile): Promise<FileDiff> {
    const response = await source.readFile(entry.path, entry.mode, entry.oldPath);
    if (!response.success) throw new Error(response.error || 'Could not load this file diff.');
    const file = await runWithoutBlockingEventLoop(fileDiffFromText(response.diff, entry));
    await runWithoutBlockingEventLoop(prepareLongFileColumns(file.hunks));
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
      const cachedFile = find(key);
      if (cachedFile) return Promise.resolve(cachedFile);
      const currentRequest = requests.get(key);
      if (currentRequest) return currentRequest;

      const phase = source.isRemote ? 'host' : 'git';
      const isWanted = () => requests.get(key) === request;
      const request: Promise<FileDiff | null> = timeChangesLoad(
        { scenario, phase, source: source.key },
        () => read(source, entry),
      )
        .then((file) => {
          if (!isWanted()) return null;
          store(key, getFileIdentity(source, entry), file);
          return file;
        })
        .finally(() => {
          if (isWanted()) requests.delete(key);
        });
      requests.set(key, request);
      return request;
    },

    /** Ignores the result of the current request for this diff, so that the next call of `load` starts a new one. */
    abandon(source: ChangeSource, entry: WantedFile): void {
      requests.delete(fileDiffKey(source, entry));
    },
  };
}

export const fileDiffs = createFileDiffCache();

/** Rejects if the diff isn't loaded within 15 seconds. */
export const withFileDiffTimeout = <Result>(loading: Promise<Result>): Promise<Result> =>
  withDeadline(() => loading, TIMEOUT_MS, 'The file diff timed out. Select the file to retry.');
