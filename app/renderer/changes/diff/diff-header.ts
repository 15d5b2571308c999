import { decodeGitQuotedPath, unquoteGitPath } from './git-quoted-path';

export interface DiffPaths {
  oldPath: string;
  newPath: string;
}

const START = 'diff --git ';
const QUOTED = String.raw`"(?:\\.|[^"\\])*"`;
/** Matches the two paths in a "diff --git" line. Git puts paths with unusual characters in quotes. */
const TWO_NAMES = new RegExp(`^(?<oldName>${QUOTED}|a/.*?) +(?<newName>${QUOTED}|b/.+)$`, 's');
const COMBINED = /^diff --(?:cc|combined) (.+)$/s;

const removeSidePrefix = (side: 'a/' | 'b/', quotedPath = ''): string | null => {
  const path = quotedPath.startsWith('"') ? decodeGitQuotedPath(quotedPath) : quotedPath;
  return path?.startsWith(side) ? path.slice(side.length) : null;
};

/** Returns both paths from the "diff --git" line that begins a file's section, or null for any other line. */
export function parseDiffGitHeader(line: string): DiffPaths | null {
  if (!line.startsWith(START)) return null;
  const names = line.slice(START.length);

  // If the file wasn't renamed, both paths are the same, as in `a/my file b/my file`. Splitting such a line in the
  // middle works even if the path contains spaces.
  const middle = (names.length - 1) / 2;
  const firstPath = removeSidePrefix('a/', names.slice(0, middle));
  const secondPath = removeSidePrefix('b/', names.slice(middle + 1));
  if (names[middle] === ' ' && firstPath && firstPath === secondPath) {
    return { oldPath: firstPath, newPath: firstPath };
  }

  const { oldName, newName } = TWO_NAMES.exec(names)?.groups ?? {};
  const oldPath = removeSidePrefix('a/', oldName);
  const newPath = removeSidePrefix('b/', newName);
  return oldPath === null || newPath === null ? null : { oldPath, newPath };
}

/** Returns the path of a file with merge conflicts from the header of its combined diff, or null for any other line. */
export function parseConflictedFilePath(diffHeaderLine: string): string | null {
  const name = COMBINED.exec(diffHeaderLine)?.[1];
  return name === undefined ? null : unquoteGitPath(name.trim());
}
