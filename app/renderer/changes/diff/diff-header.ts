import { decodeGitQuotedPath, readGitPath } from './git-quoted-path';

export interface DiffPaths {
  oldPath: string;
  newPath: string;
}

const START = 'diff --git ';
const QUOTED = String.raw`"(?:\\.|[^"\\])*"`;
/** Either side may be in quotes. A plain one ends where the other begins. */
const TWO_NAMES = new RegExp(`^(${QUOTED}|a/.*?) +(${QUOTED}|b/.+)$`, 's');
const COMBINED = /^diff --(?:cc|combined) (.+)$/s;

const below = (side: 'a/' | 'b/', name = ''): string | null => {
  const path = name.startsWith('"') ? decodeGitQuotedPath(name) : name;
  return path?.startsWith(side) ? path.slice(side.length) : null;
};

/** Both names of a file's section in a diff; null when the line begins no section. */
export function parseDiffGitHeader(line: string): DiffPaths | null {
  if (!line.startsWith(START)) return null;
  const names = line.slice(START.length);
  // Without a rename both names are the same, whatever stands in them.
  const middle = (names.length - 1) / 2;
  const [first, second] = [names.slice(0, middle), names.slice(middle + 1)];
  if (names[middle] === ' ' && below('a/', first) && below('a/', first) === below('b/', second)) {
    const path = below('a/', first) ?? '';
    return { oldPath: path, newPath: path };
  }
  const [, oldName, newName] = TWO_NAMES.exec(names) ?? [];
  const [oldPath, newPath] = [below('a/', oldName), below('b/', newName)];
  return oldPath === null || newPath === null ? null : { oldPath, newPath };
}

/** The name of a file in conflict. Git compares it with both sides of the merge at once. */
export function parseCombinedHeader(line: string): string | null {
  const name = COMBINED.exec(line)?.[1];
  return name === undefined ? null : readGitPath(name.trim());
}
