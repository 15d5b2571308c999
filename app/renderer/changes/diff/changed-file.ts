import type { PausableWork } from '../../../../base/common/pausable-work';
import { type DiffHunk, parseHunksInSteps } from '../../transcript/files/read-hunks';
import { parseConflictedFilePath } from './diff-header';
import { unquoteGitPath } from './git-quoted-path';
import {
  formatRenamedPath,
  getHunksText,
  parseDiffSection,
  splitDiffSections,
} from './parse-unified-diff';

export interface ChangedFile {
  path: string;
  oldPath?: string;
  status: 'added' | 'deleted' | 'modified';
}

/** A changed file with its diff. */
export interface FileDiff extends ChangedFile {
  additions: number;
  deletions: number;
  patch: string;
  hunks: DiffHunk[];
  isBinary: boolean;
}

interface ChangeSet {
  files: FileDiff[];
  untracked: FileDiff[];
  conflicted: string[];
}

const withoutLastLineFeed = (text: string) => (text.endsWith('\n') ? text.slice(0, -1) : text);

/**
 * Parses a diff into its changed, untracked and conflicted files. The path of a renamed file contains both names, as in
 * "a → b".
 */
export function* parseChangeSetFromDiff(
  diff: string,
  untrackedPaths: readonly string[],
): PausableWork<ChangeSet> {
  const files: FileDiff[] = [];
  const untracked: FileDiff[] = [];
  const conflicted: string[] = [];
  for (const section of splitDiffSections(diff)) {
    const conflict = parseConflictedFilePath(section.split('\n', 1)[0] ?? '');
    if (conflict !== null) {
      conflicted.push(conflict);
      continue;
    }
    const file = yield* parseDiffSection(section);
    if (!file) continue;
    const { displayPath: path, status, additions, deletions, hunks, isBinary } = file;
    const patch = withoutLastLineFeed(getHunksText(section));
    const isUntracked = untrackedPaths.includes(path);
    const isAddedOrDeleted = status === 'added' || status === 'deleted';
    const trackedStatus = isAddedOrDeleted ? status : 'modified';
    const list = isUntracked ? untracked : files;
    list.push({
      path,
      status: isUntracked ? 'added' : trackedStatus,
      additions,
      deletions,
      patch,
      hunks,
      isBinary,
    });
  }
  return { files, untracked, conflicted };
}

const UNMERGED = /^\* Unmerged path (.+)$/;

/**
 * Returns the hunks of a file with merge conflicts or, in a staged diff, the line "* Unmerged path …". Returns null if
 * the diff doesn't contain the file.
 */
function findConflict(diff: string, path: string): string | null {
  for (const section of splitDiffSections(diff)) {
    const [first = ''] = section.split('\n', 1);
    if (parseConflictedFilePath(first) === path) return withoutLastLineFeed(getHunksText(section));
    const unmerged = UNMERGED.exec(first)?.[1];
    if (unmerged && unquoteGitPath(unmerged) === path) return first;
  }
  return null;
}

/** Parses git's diff of a single file. Throws if the diff is about a different file. */
export function* fileDiffFromText(
  diff: string,
  { path, oldPath, status }: ChangedFile,
): PausableWork<FileDiff> {
  const emptyDiff = { path, status, additions: 0, deletions: 0, patch: '', hunks: [] };
  if (!diff.trim()) return { ...emptyDiff, isBinary: false };
  const { files, untracked } = yield* parseChangeSetFromDiff(
    diff,
    status === 'added' ? [path] : [],
  );
  const names = [path, formatRenamedPath(oldPath ?? path, path)];
  const matchingFile = [...files, ...untracked].find((file) => names.includes(file.path));
  if (matchingFile) return { ...matchingFile, path, ...(oldPath && { oldPath }) };
  const patch = findConflict(diff, path);
  if (patch === null) throw new Error('Git returned a diff for a different file.');
  return { ...emptyDiff, patch, hunks: yield* parseHunksInSteps(patch), isBinary: false };
}
