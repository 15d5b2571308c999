import { setImmediate } from 'node:timers/promises';
import { mapWithConcurrency } from '../../../../../../base/common/map-with-concurrency';
import { splitAtNul } from '../../../../../../base/node/git';
import type {
  GitDiffFileStatus,
  GitDiffFileText,
  GitDiffList,
  GitDiffMode,
  GitDiffText,
} from '../../../contract/diffs';
import type { AllowedRoot } from '../../files/allowed-roots';
import {
  type AllowedProject,
  type GitReader,
  runGitForAllowedProject,
  withAllowedProject,
} from './allowed-git';
import { readChangeList, statusFromCode } from './change-list';
import {
  changedFiles,
  getCommittedDiffArguments,
  getPathspecsWithoutHiddenFiles,
  PLAIN_DIFF,
  readCommittedGitDiff,
  resolveCommittedGitRange,
  WITH_SUBMODULES,
} from './committed-range';
import { normaliseRelativeGitPath } from './relative-git-path';
import { createDiffHeaderForNewFile, synthesiseUntrackedDiff } from './untracked-diff';

const FILES_AT_ONCE = 4;
const MAX_CHARACTERS = 4 * 1024 * 1024;
/** The cost of opening a file, expressed as the number of characters that could be read in the same time. */
const OPENING_COST_IN_CHARACTERS = 1000;
const MODES: readonly unknown[] = ['unstaged', 'staged', 'committed'];

function checkMode(mode: unknown): GitDiffMode {
  if (mode === undefined || mode === null || mode === '') return 'unstaged';
  if (!MODES.includes(mode)) throw new Error('Unsupported git diff mode.');
  return mode as GitDiffMode;
}

const workingTreeDiff = (mode: GitDiffMode): string[] => [
  '-c',
  'diff.autoRefreshIndex=false',
  ...WITH_SUBMODULES,
  'diff',
  '--minimal',
  ...PLAIN_DIFF,
  ...(mode === 'staged' ? ['--cached'] : []),
];

interface DiffLimits {
  wantedCharacters?: number;
  /** Whether to leave out submodules that are at the right commit, but have uncommitted changes. */
  withoutSubmoduleFiles?: boolean;
  /** Returns whether a file must not be part of the diff. */
  isHidden?: (path: string) => boolean;
}

const listUntracked = async ({ git }: AllowedProject) =>
  splitAtNul(await git('ls-files', '--others', '--exclude-standard', '-z'));

/**
 * Returns all changes in a checkout as one diff. Once the diff has reached `wantedCharacters`, any further new files
 * are listed without their content, because there may be thousands of them, for example installed packages. The result
 * names these files in `omittedPaths`.
 */
export async function readGitDiff(
  root: string,
  mode: GitDiffMode | undefined,
  trustedRoots: Iterable<AllowedRoot>,
  { wantedCharacters = MAX_CHARACTERS, withoutSubmoduleFiles, isHidden }: DiffLimits = {},
): Promise<GitDiffText> {
  const checkedMode = checkMode(mode);
  return withAllowedProject(root, trustedRoots, async (project) => {
    if (checkedMode === 'committed') return readCommittedGitDiff(project.git, isHidden);
    const compared = checkedMode === 'staged' ? ['--cached'] : [];
    const paths = await getPathspecsWithoutHiddenFiles(project.git, compared, isHidden);
    const flags = withoutSubmoduleFiles ? ['--ignore-submodules=dirty'] : [];
    const diff = await project.git(...workingTreeDiff(checkedMode), ...flags, '--', ...paths);
    if (checkedMode === 'staged') return { diff, untrackedPaths: [] };
    const untracked = await listUntracked(project);
    const untrackedPaths = untracked.filter((path) => !isHidden?.(path));
    const omittedPaths: string[] = [];
    let charactersLeft = wantedCharacters - diff.length;
    const newFiles = await mapWithConcurrency(FILES_AT_ONCE, untrackedPaths, async (path) => {
      if (charactersLeft < 0) {
        // Yields to the event loop, because there may be thousands of files.
        await setImmediate();
        omittedPaths.push(path);
        return createDiffHeaderForNewFile(path);
      }
      const fileDiff = await synthesiseUntrackedDiff(project, path);
      charactersLeft -= Math.max(fileDiff.length, OPENING_COST_IN_CHARACTERS);
      return fileDiff;
    });
    return {
      diff: [diff, ...newFiles].join(''),
      untrackedPaths,
      ...(omittedPaths.length > 0 && { omittedPaths }),
    };
  });
}

export async function readGitDiffList(
  root: string,
  mode: GitDiffMode | undefined,
  trustedRoots: Iterable<AllowedRoot>,
): Promise<GitDiffList> {
  const checkedMode = checkMode(mode);
  return withAllowedProject(root, trustedRoots, (project) => readChangeList(project, checkedMode));
}

/**
 * Returns whether the path is a new file that git doesn't track yet. Returns false for a folder, even if it contains
 * new files.
 */
async function isUntracked(git: GitReader, path: string): Promise<boolean> {
  const list = ['ls-files', '--others', '--exclude-standard', '-z', '--', path];
  const untrackedPaths = splitAtNul(await git(...list));
  return untrackedPaths.length === 1 && untrackedPaths[0] === path;
}

/** Returns the diff of a single file. It is empty if the file must be hidden, for example from a collaborator. */
export async function readGitDiffFile(
  root: string,
  filePath: string,
  mode: GitDiffMode | undefined,
  trustedRoots: Iterable<AllowedRoot>,
  oldPath?: string,
  isHidden?: DiffLimits['isHidden'],
): Promise<GitDiffFileText> {
  const path = normaliseRelativeGitPath(filePath);
  const paths = [...new Set([...(oldPath ? [normaliseRelativeGitPath(oldPath)] : []), path])];
  return withAllowedProject(root, trustedRoots, async (project) => {
    const git = (...args: string[]) => project.git('--literal-pathspecs', ...args);
    const emptyDiff = { diff: '', untracked: false };
    const hasHiddenFile = async (...compared: string[]): Promise<boolean> => {
      if (!isHidden) return false;
      // If the path is a folder, checks all changed files in it.
      const files = await changedFiles(project.git, compared, paths);
      return files.some((file) => isHidden(file));
    };

    if (mode === 'committed') {
      const range = await resolveCommittedGitRange(project.git);
      if (!range || (await hasHiddenFile(range.mergeBase, range.head))) return emptyDiff;
      const diffArguments = getCommittedDiffArguments(range, '--minimal', ...PLAIN_DIFF);
      return { diff: await git(...diffArguments, ...paths), untracked: false };
    }
    // The caller has already checked that `path` itself isn't hidden from collaborators. An untracked path is always a
    // single file, so no further check is needed.
    if (mode !== 'staged' && (await isUntracked(git, path))) {
      return { diff: await synthesiseUntrackedDiff(project, path), untracked: true };
    }
    const compared = mode === 'staged' ? ['--cached'] : [];
    if (await hasHiddenFile(...compared)) return emptyDiff;
    const diff = await git(...workingTreeDiff(mode ?? 'unstaged'), '--', ...paths);
    return { diff, untracked: false };
  });
}

/**
 * Returns whether a file has changed, and how. Reads its staged changes in the mode “staged”, and the unstaged ones
 * otherwise.
 */
export async function readGitDiffStatus(
  root: string,
  filePath: string,
  mode: GitDiffMode | undefined,
  trustedRoots: Iterable<AllowedRoot>,
): Promise<GitDiffFileStatus> {
  const path = normaliseRelativeGitPath(filePath);
  const status = ['status', '--porcelain=v1', '--untracked-files=all', '--', path];
  const output = await runGitForAllowedProject(
    ['--literal-pathspecs', ...status],
    root,
    trustedRoots,
  );
  const line = output.split('\n').find(Boolean) ?? '';
  if (line.startsWith('?? ')) {
    return mode === 'staged' ? { changed: false } : { changed: true, status: 'untracked' };
  }
  const code = (mode === 'staged' ? line[0] : line[1]) ?? ' ';
  return code === ' ' ? { changed: false } : { changed: true, status: statusFromCode(code) };
}
