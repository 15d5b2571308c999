/*
 * Turns the two commits of a pull request into totals, a list of changed files, and a list of
 * commits. Both kinds of diff start at the common commit of the branches, so later work on the
 * base doesn't show up as a change. Totals are cached by commit, while files and commits are read
 * from git on every call.
 */
import { GIT_LIST_MAX_OUTPUT_BYTES } from '../../../../base/node/git';
import type { RepositoryStore } from '../repositories';
import { type ChangedFile, parseChangedFiles } from './changed-files';
import { CommitCache } from './commit-cache';
import type { ProposedCommits } from './pull-request-refs';

/** The ID of the empty tree, which every repository knows. */
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904';
/**
 * Shared by the list and the patch, so that both pair renamed files alike. External diff and
 * textconv programs are turned off because the output is parsed.
 */
const DIFF = ['diff', '--no-color', '--no-ext-diff', '--no-textconv', '--find-renames'];
const COMMITS_SHOWN = 50;
const TOO_LARGE = 'Some changes are too large to display.';
const UNLIMITED_OUTPUT = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES, preserveOutput: true };

/** The size limit for all patches of a response together, measured as JSON. The whole response may have 8 MB. */
const LARGEST_PATCHES = 6 * 1024 * 1024;
const sizeOf = (patch = '') => Buffer.byteLength(JSON.stringify(patch));

/**
 * Keeps patches in file order while they fit. A patch that doesn't fit adds nothing to the sum, so
 * smaller ones after it can still be kept: of 4, 3 and 1 MB, the second is dropped. Files that
 * keep their patch stay the same objects, which `changes` relies on.
 */
function withoutLargePatches(files: ChangedFile[]): ChangedFile[] {
  let size = 0;
  return files.map((file) => {
    const patchSize = sizeOf(file.patch);
    if (size + patchSize <= LARGEST_PATCHES) {
      size += patchSize;
      return file;
    }
    const { patch: _, ...rest } = file;
    return rest;
  });
}

interface Extent {
  additions: number;
  deletions: number;
  changed_files: number;
}

/** Reads the commits and changed files of pull requests. */
export function createPullRequestDiffReader({ git, commonCommit }: RepositoryStore) {
  const extents = new CommitCache<Extent>();

  // Without a common commit, the diff starts at the empty tree and shows every file of the head as
  // added.
  const findMergeBase = async (projectId: string, { base, head }: ProposedCommits) =>
    (await commonCommit(projectId, base, head)) ?? EMPTY_TREE;

  const listChanges = (projectId: string, start: string, head: string) =>
    git(projectId, [...DIFF, '--raw', '--numstat', '-z', start, head], UNLIMITED_OUTPUT);

  return {
    extent: (projectId: string, commits: ProposedCommits): Promise<Extent> =>
      extents.getOrFind(projectId, [commits.base, commits.head], async () => {
        const start = await findMergeBase(projectId, commits);
        const files = parseChangedFiles(await listChanges(projectId, start, commits.head));
        return {
          additions: files.reduce((sum, file) => sum + file.additions, 0),
          deletions: files.reduce((sum, file) => sum + file.deletions, 0),
          changed_files: files.length,
        };
      }),

    /** Returns the changed files. The changed lines are left out for files that would make the response too large. */
    async changes(projectId: string, commits: ProposedCommits) {
      const start = await findMergeBase(projectId, commits);
      const list = await listChanges(projectId, start, commits.head);
      // A failed patch, for example one beyond the output limit, costs only the changed lines. The
      // list above has no such fallback, so its failure rejects the call.
      const patch = await git(
        projectId,
        [...DIFF, '--patch', start, commits.head],
        UNLIMITED_OUTPUT,
      ).catch(() => null);
      const changedFiles = parseChangedFiles(list, patch ?? '');
      const files = withoutLargePatches(changedFiles);
      // Compares by identity, because a shortened file is a new object. The null check is needed
      // too: after a failed patch there is nothing to drop, so the files alone would look whole.
      const isWhole = patch !== null && files.every((file, place) => file === changedFiles[place]);
      return { files, warning: isWhole ? undefined : TOO_LARGE };
    },

    /** Returns a limited number of the pull request's commits, oldest first. */
    async commits(projectId: string, { base, head }: ProposedCommits) {
      const list = await git(
        projectId,
        ['rev-list', '--reverse', head, `^${base}`],
        UNLIMITED_OUTPUT,
      );
      const lines = list.split('\n').filter(Boolean);
      const shownLines = lines.slice(0, COMMITS_SHOWN);
      const format = ['-z', '--no-walk=unsorted', '--format=%H%n%an%n%ae%n%aI%n%B'];
      // Without a commit to show, `git log` would fall back to HEAD.
      const log =
        shownLines.length > 0
          ? await git(projectId, ['log', ...format, ...shownLines], UNLIMITED_OUTPUT)
          : '';
      const commits = log
        .split('\0')
        .filter(Boolean)
        .map((text) => {
          const [sha = '', author = '', authorEmail = '', createdAt = '', ...message] =
            text.split('\n');
          const written = { author, authorEmail, avatarUrl: null, createdAt };
          return { sha, ...written, message: message.join('\n').trim() };
        });
      return { commits, commitsHasMore: lines.length > shownLines.length };
    },
  };
}
