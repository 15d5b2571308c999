/*
 * Converts the file lists that a change source returns into the change sets that the store keeps,
 * and those into flat rows for display. The conversion reduces each file to a path, an optional
 * old path and a simple status, while conflicts are kept as a separate list of paths. Each row
 * carries the mode and version with which its diff is later requested and cached.
 */
import type {
  GitDiffFileEntry,
  GitDiffMode,
} from '../../../features/project-source/contract/diffs';
import type { ChangedFile } from '../diff/changed-file';
import type { ChangeList } from '../source/change-source';

/** The uncommitted changes in a checkout. */
export interface LocalChangeSet {
  staged: ChangedFile[];
  /** Includes the files with merge conflicts. */
  unstaged: ChangedFile[];
  untracked: ChangedFile[];
  /**
   * Paths only. The same files also remain in the staged or unstaged list they came from.
   */
  conflicted: string[];
  versions: { staged?: string; unstaged?: string };
}

/** The commits and changed files that a branch adds to the main branch. */
export interface CommittedChangeSet {
  files: ChangedFile[];
  commitCount: number;
  baseRef?: string;
  head?: string;
  version?: string;
}

/** A row in the list of changed files, with the details that are needed to read its diff. */
export interface FileChangeEntry extends ChangedFile {
  mode: GitDiffMode;
  version?: string;
  section: 'Staged' | 'Unstaged' | 'Untracked' | 'Committed';
}

/**
 * Statuses that aren't listed here, such as `conflicted`, become `modified`.
 */
const STATUSES: Partial<Record<GitDiffFileEntry['status'], ChangedFile['status']>> = {
  added: 'added',
  untracked: 'added',
  deleted: 'deleted',
};

const toChangedFile = ({ path, oldPath, status }: GitDiffFileEntry): ChangedFile => ({
  path,
  ...(oldPath !== undefined && { oldPath }),
  status: STATUSES[status] ?? 'modified',
});

export function createLocalChangeSet(staged: ChangeList, unstaged: ChangeList): LocalChangeSet {
  const isUntracked = ({ status }: GitDiffFileEntry) => status === 'untracked';
  // Conflicts have to be collected from the raw entries, because `toChangedFile` drops that
  // status. A path that is in conflict in both lists is kept once.
  const conflicts = [...staged.files, ...unstaged.files].filter((f) => f.status === 'conflicted');
  return {
    staged: staged.files.map(toChangedFile),
    unstaged: unstaged.files.filter((file) => !isUntracked(file)).map(toChangedFile),
    untracked: unstaged.files.filter(isUntracked).map(toChangedFile),
    conflicted: [...new Set(conflicts.map(({ path }) => path))],
    versions: { staged: staged.version, unstaged: unstaged.version },
  };
}

export const createCommittedChangeSet = (list: ChangeList): CommittedChangeSet => ({
  files: list.files.map(toChangedFile),
  commitCount: list.commitCount ?? 0,
  baseRef: list.baseRef,
  head: list.head,
  version: list.version,
});

/**
 * Counts paths, not rows: a file with both staged and unstaged changes plus one untracked file
 * gives 2, although the list shows three rows.
 */
export const countChangedPaths = ({
  staged,
  unstaged,
  untracked,
  conflicted,
}: LocalChangeSet): number =>
  new Set([...[...staged, ...unstaged, ...untracked].map(({ path }) => path), ...conflicted]).size;

export const hasUncommittedFiles = ({ staged, unstaged, untracked, conflicted }: LocalChangeSet) =>
  [staged, unstaged, untracked, conflicted].some(({ length }) => length > 0);

export function listUncommittedFiles(changes: LocalChangeSet): FileChangeEntry[] {
  const { staged, unstaged, untracked, versions } = changes;
  // The version comes from the mode, not from the section. Untracked files were part of the
  // unstaged response, so they share its mode and version.
  const inSection = (
    files: readonly ChangedFile[],
    section: FileChangeEntry['section'],
    mode: 'staged' | 'unstaged',
  ) => files.map((file) => ({ ...file, section, mode, version: versions[mode] }));
  return [
    ...inSection(staged, 'Staged', 'staged'),
    ...inSection(unstaged, 'Unstaged', 'unstaged'),
    ...inSection(untracked, 'Untracked', 'unstaged'),
  ];
}

/**
 * All rows share the version of the whole list, so a new version gives each of them a new diff
 * key.
 */
export const listCommittedFiles = ({ files, version }: CommittedChangeSet): FileChangeEntry[] =>
  files.map((file) => ({ ...file, section: 'Committed', mode: 'committed', version }));
