import type { PausableWork } from '../../../../base/common/pausable-work';
import { type DiffFile, parseDiffSection, splitDiffSections } from '../diff/parse-unified-diff';
import { prepareLongFileColumns } from './diff-columns';

export interface WorkingTreeDiffFile extends DiffFile {
  /** The file's path, which identifies it in the diff. */
  key: string;
  /** The file's section of the diff, without the last line feed. */
  rawDiff: string;
}

/** The unstaged or the staged changes in a checkout. */
export interface WorkingTreeDiff {
  files: readonly WorkingTreeDiffFile[];
  /** The text of the whole diff. Only set if it could not be split into files. */
  rawFallback: string | null;
}

/** The new state of a file. `entry` is null if the file has no changes anymore. */
export interface WorkingTreeDiffUpdate {
  key: string;
  entry: WorkingTreeDiffFile | null;
}

/**
 * Parses a diff into its files, in the same order. Files that haven't changed since `before` keep their object, so that
 * they aren't rendered again.
 */
export function* parseWorkingTreeDiff(
  diff: string,
  untrackedPaths: readonly string[],
  before: WorkingTreeDiff | null = null,
): PausableWork<WorkingTreeDiff> {
  const previousFiles = new Map(before?.files.map((file) => [file.rawDiff, file]));
  const untracked = new Set(untrackedPaths);
  const files: WorkingTreeDiffFile[] = [];
  const sections = splitDiffSections(diff);
  yield;
  for (const section of sections) {
    const rawDiff = section.endsWith('\n') ? section.slice(0, -1) : section;
    const same = previousFiles.get(rawDiff);
    if (same && (same.status === 'untracked') === untracked.has(same.key)) {
      files.push(same);
      continue;
    }
    const file = yield* parseDiffSection(rawDiff);
    if (!file) continue;
    yield* prepareLongFileColumns(file.hunks);
    const key = file.newPath || file.oldPath;
    files.push({ ...file, status: untracked.has(key) ? 'untracked' : file.status, key, rawDiff });
  }
  return { files, rawFallback: files.length > 0 ? null : diff };
}

/** Joins the diffs of all files to one text, which the user can copy or download. */
export const joinWorkingTreeDiff = ({ files, rawFallback }: WorkingTreeDiff): string =>
  rawFallback ?? files.map(({ rawDiff }) => `${rawDiff}\n`).join('');

/**
 * Applies updates of single files to a diff. Changed files keep their position, and new ones come last. Returns the
 * same object if nothing has changed.
 */
export function mergeWorkingTreeDiff(
  diff: WorkingTreeDiff,
  updates: readonly WorkingTreeDiffUpdate[],
): WorkingTreeDiff {
  const files = new Map(diff.files.map((file) => [file.key, file]));
  // `rawFallback` contains a diff that couldn't be split into files. Removing it also counts as a change.
  let isChanged = diff.rawFallback !== null;
  for (const { key, entry } of updates) {
    const currentFile = files.get(key);
    if (entry?.rawDiff === currentFile?.rawDiff && entry?.status === currentFile?.status) continue;
    if (entry) files.set(key, entry);
    else files.delete(key);
    isChanged = true;
  }
  return isChanged ? { files: [...files.values()], rawFallback: null } : diff;
}
