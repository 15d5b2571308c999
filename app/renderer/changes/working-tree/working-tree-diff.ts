import type { PausableWork } from '../../../../base/common/pausable-work';
import { type DiffFile, fileInPieces, splitDiffSections } from '../diff/parse-unified-diff';
import { layOutLongFile } from './diff-columns';

export interface WorkingTreeDiffFile extends DiffFile {
  /** Its path, by which it is known as long as it is changed. */
  key: string;
  /** Its part of the diff, without the last line feed. */
  rawDiff: string;
}

/** All changes of a checkout that are not committed, or all that the next commit takes. */
export interface WorkingTreeDiff {
  files: readonly WorkingTreeDiffFile[];
  /** The whole text when no file could be found in it. */
  rawFallback: string | null;
}

/** A file as it is now, or null when it has no changes any more. */
export interface WorkingTreeDiffUpdate {
  key: string;
  entry: WorkingTreeDiffFile | null;
}

/**
 * The files of a diff, in its order. One that says the same as before stays the same record:
 * nothing of it is drawn anew.
 */
export function* parseWorkingTreeDiff(
  diff: string,
  untrackedPaths: readonly string[],
  before: WorkingTreeDiff | null = null,
): PausableWork<WorkingTreeDiff> {
  const known = new Map(before?.files.map((file) => [file.rawDiff, file]));
  const untracked = new Set(untrackedPaths);
  const files: WorkingTreeDiffFile[] = [];
  const sections = splitDiffSections(diff);
  yield;
  for (const section of sections) {
    const rawDiff = section.endsWith('\n') ? section.slice(0, -1) : section;
    const same = known.get(rawDiff);
    if (same && (same.status === 'untracked') === untracked.has(same.key)) {
      files.push(same);
      continue;
    }
    const file = yield* fileInPieces(rawDiff);
    if (!file) continue;
    yield* layOutLongFile(file.hunks);
    const key = file.newPath || file.oldPath;
    files.push({ ...file, status: untracked.has(key) ? 'untracked' : file.status, key, rawDiff });
  }
  return { files, rawFallback: files.length > 0 ? null : diff };
}

/** The diff as one text, for whoever wants to keep it. */
export const joinWorkingTreeDiff = ({ files, rawFallback }: WorkingTreeDiff): string =>
  rawFallback ?? files.map(({ rawDiff }) => `${rawDiff}\n`).join('');

/** A file that changes keeps its place; a new one comes last. The same diff when nothing is new. */
export function mergeWorkingTreeDiff(
  diff: WorkingTreeDiff,
  updates: readonly WorkingTreeDiffUpdate[],
): WorkingTreeDiff {
  const files = new Map(diff.files.map((file) => [file.key, file]));
  let isChanged = diff.rawFallback !== null;
  for (const { key, entry } of updates) {
    const known = files.get(key);
    if (entry?.rawDiff === known?.rawDiff && entry?.status === known?.status) continue;
    if (entry) files.set(key, entry);
    else files.delete(key);
    isChanged = true;
  }
  return isChanged ? { files: [...files.values()], rawFallback: null } : diff;
}
