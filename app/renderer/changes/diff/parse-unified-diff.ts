import {
  type PausableWork,
  runWithoutPausing,
  splitIntoChunks,
} from '../../../../base/common/pausable-work';
import { type DiffHunk, type HunkLine, parseHunksInSteps } from '../../transcript/files/read-hunks';
import { type DiffPaths, parseConflictedFilePath, parseDiffGitHeader } from './diff-header';
import { unquoteGitPath } from './git-quoted-path';

export type DiffFileStatus = 'modified' | 'added' | 'deleted' | 'renamed' | 'untracked';

export interface DiffFile extends DiffPaths {
  displayPath: string;
  status: DiffFileStatus;
  isBinary: boolean;
  hunks: DiffHunk[];
  additions: number;
  deletions: number;
}

const SECTION = /^(?:diff --(?:git|cc|combined) |\* Unmerged path )/;

/** Splits a diff into one section per file. Joining the sections with line feeds restores the diff. */
export function splitDiffSections(diff: string): string[] {
  const sectionStarts: number[] = [];
  // Searches for plain strings, because a regular expression would be too slow for a large diff.
  for (const beginning of ['diff --', '* Unmerged path ']) {
    let start = diff.indexOf(beginning);
    while (start >= 0) {
      const isLineStart = start === 0 || diff[start - 1] === '\n';
      if (isLineStart && SECTION.test(diff.slice(start, start + 20))) sectionStarts.push(start);
      start = diff.indexOf(beginning, start + 1);
    }
  }
  sectionStarts.sort((a, b) => a - b);
  return sectionStarts.map((start, index) =>
    diff.slice(start, (sectionStarts[index + 1] ?? Infinity) - 1),
  );
}

export const formatRenamedPath = (oldPath: string, newPath: string): string =>
  oldPath === newPath ? newPath : `${oldPath} → ${newPath}`;

/**
 * Returns the hunks from a file's section of the diff, or an empty string if only file names, modes or binary contents
 * differ.
 */
export function getHunksText(fileDiff: string): string {
  const start = fileDiff.indexOf('\n@@');
  return start < 0 ? '' : fileDiff.slice(start + 1);
}

const STATUS_OF_LINE: [start: string, status: DiffFileStatus][] = [
  ['new file mode', 'added'],
  ['deleted file mode', 'deleted'],
  ['rename from', 'renamed'],
];

const findHeaderValue = (lines: readonly string[], start: string): string | undefined =>
  lines.find((line) => line.startsWith(start))?.slice(start.length);

function countLines(lines: readonly HunkLine[], countedKind: HunkLine['kind']): number {
  let count = 0;
  for (const { kind } of lines) {
    if (kind === countedKind) count++;
  }
  return count;
}

/** Parses one section of a diff. Returns null if the section contains no file path. */
export function* parseDiffSection(section: string): PausableWork<DiffFile | null> {
  const patch = getHunksText(section);
  const [first = '', ...header] = section.slice(0, section.length - patch.length).split('\n');
  const conflicted = parseConflictedFilePath(first);
  const headerPaths =
    conflicted === null ? parseDiffGitHeader(first) : { oldPath: conflicted, newPath: conflicted };
  if (!headerPaths) return null;
  const hasHeader = (start: string) => header.some((line) => line.startsWith(start));
  const status = STATUS_OF_LINE.find(([start]) => hasHeader(start))?.[1] ?? 'modified';
  const renamedFrom = findHeaderValue(header, 'rename from ');
  const renamedTo = findHeaderValue(header, 'rename to ');
  const oldPath = renamedFrom ? unquoteGitPath(renamedFrom) : headerPaths.oldPath;
  const newPath = renamedTo ? unquoteGitPath(renamedTo) : headerPaths.newPath;

  const hunks = patch ? yield* parseHunksInSteps(patch) : [];
  let additions = 0;
  let deletions = 0;
  for (const { lines } of hunks) {
    for (const chunk of splitIntoChunks(lines)) {
      additions += countLines(chunk, 'add');
      deletions += countLines(chunk, 'remove');
      yield;
    }
  }
  return {
    oldPath,
    newPath,
    displayPath: status === 'renamed' ? formatRenamedPath(oldPath, newPath) : newPath,
    status,
    isBinary: hasHeader('Binary files') || hasHeader('GIT binary patch'),
    hunks,
    additions,
    deletions,
  };
}

/** Parses a diff into its files, in the same order. */
export const parseUnifiedDiff = (diff: string | null | undefined): DiffFile[] =>
  splitDiffSections(diff ?? '').flatMap(
    (section) => runWithoutPausing(parseDiffSection(section)) ?? [],
  );

const LETTERS: Partial<Record<DiffFileStatus, string>> = {
  added: 'A',
  deleted: 'D',
  untracked: 'U',
};

export const diffStatusLetter = (status: DiffFileStatus): string => LETTERS[status] ?? 'M';
