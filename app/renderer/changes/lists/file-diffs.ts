import { withDeadline } from '../../../../base/common/deadline';
import { runWithPauses } from '../../../../base/common/pausable-work';
import { type FileDiff, fileDiffFromText } from '../diff/changed-file';
import type { ChangeSource } from '../source/change-source';
import { layOutLongFile } from '../working-tree/diff-columns';
import type { FileChangeEntry } from './change-sets';
import { type ChangesPerformanceEvent, timeChangesLoad } from './changes-performance';

const MOST_FILES = 32;
const MOST_BYTES = 8 * 1024 * 1024;
const PATIENCE_MS = 15_000;

type WantedFile = Pick<FileChangeEntry, 'path' | 'oldPath' | 'status' | 'mode' | 'version'>;

/** Names a file's diff, whatever it says now. */
const identityOf = (source: ChangeSource, { mode, path, oldPath }: WantedFile): string =>
  JSON.stringify([source.key, mode, path, oldPath ?? '']);

/** Names what the diff says now. */
export const fileDiffKey = (source: ChangeSource, entry: WantedFile): string =>
  `${identityOf(source, entry)} ${entry.version ?? 'unknown'}`;

const sizeOf = ({ patch, path }: FileDiff): number => 2 * (patch.length + path.length);

/** Reads the diffs of single files; the last ones are kept, one version of each file. */
export function createFileDiffs() {
  /** The one that was used last stands last. */
  const kept = new Map<string, { identity: string; file: FileDiff }>();
  const underWay = new Map<string, Promise<FileDiff | null>>();

  function keep(key: string, identity: string, file: FileDiff): void {
    for (const [oldKey, old] of kept) if (old.identity === identity) kept.delete(oldKey);
    kept.set(key, { identity, file });
    let bytes = [...kept.values()].reduce((sum, entry) => sum + sizeOf(entry.file), 0);
    for (const [oldKey, old] of kept) {
      if (kept.size <= MOST_FILES && bytes <= MOST_BYTES) break;
      kept.delete(oldKey);
      bytes -= sizeOf(old.file);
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
    const file = await runWithPauses(fileDiffFromText(answer.diff, entry));
    await runWithPauses(layOutLongFile(file.hunks));
    return file;
  }

  return {
    find,

    /** All who ask for the same at one time share one reading. Null when it was given up. */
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
          keep(key, identityOf(source, entry), file);
          return file;
        })
        .finally(() => {
          if (isWanted()) underWay.delete(key);
        });
      underWay.set(key, reading);
      return reading;
    },

    /** Whoever asks next begins anew; what still comes is dropped. */
    abandon(source: ChangeSource, entry: WantedFile): void {
      underWay.delete(fileDiffKey(source, entry));
    },
  };
}

export const fileDiffs = createFileDiffs();

/** Waits so long and no longer. */
export const withFileDiffTimeout = <Result>(loading: Promise<Result>): Promise<Result> =>
  withDeadline(() => loading, PATIENCE_MS, 'The file diff timed out. Select the file to retry.');
