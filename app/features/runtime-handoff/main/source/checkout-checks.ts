/*
 * Checks whether a git checkout is in a state that a handoff can transfer, and stops with a
 * message for the user if it isn't. `assertRepository` combines most of the checks for GitHub,
 * from the repository's identity to its files. Unsaved changes are left to `assertClean`, so that
 * callers can decide when they matter. The checks read from git without changing the checkout;
 * only `clearIndexVisibilityFlags` modifies its index.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../../../base/common/map-with-concurrency';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { readFileStatus } from '../../../../../base/node/file-status';
import { assertNoGitOperationInProgress, splitAtNul } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { throwHandoffError } from './handoff-error';
import { type HandoffWorkspace, runGitWithPaths } from './workspace';

/**
 * Equals 104,857,600 bytes. A file of exactly this size is still accepted.
 */
const MOST_BYTES = 100 * 1024 * 1024;
const FILES_AT_ONCE = 64;
/** In git's lists of files, the entries of submodules begin with this file mode. */
export const SUBMODULE_ENTRY_PREFIX = '160000 ';

/**
 * Lists tracked files as well as new ones, but not those that git ignores. The entries end with
 * NUL, so unusual characters in a path can't split it.
 */
export const KNOWN_AND_NEW = ['ls-files', '-z', '--cached', '--others', '--exclude-standard'];

export async function isRepositoryRoot({ root, read }: HandoffWorkspace): Promise<boolean> {
  // Resolves symbolic links on both sides, because git may print another path for the same folder.
  return (await realpath(root)) === (await realpath(await read('rev-parse', '--show-toplevel')));
}

export async function assertNoUnfinishedGitOperation(workspace: HandoffWorkspace): Promise<void> {
  if (await workspace.git(['ls-files', '--unmerged', '-z'])) {
    throwHandoffError('Resolve Git conflicts before moving this chat.');
  }
  const message = 'Finish the pending Git operation before moving this chat.';
  await assertNoGitOperationInProgress(workspace.root, message, workspace.gitPath);
}

/** Throws if a git filter changes one of the files when it is added or checked out. */
export async function assertSupportedAttributes(
  { git }: HandoffWorkspace,
  paths: readonly string[],
  revision?: string,
): Promise<void> {
  // A revision's attributes can differ from those in the working tree. For a revision, they are
  // read from a temporary index, so the checkout's own index and its staged changes stay as they
  // are.
  const folder = revision ? await mkdtemp(join(tmpdir(), 'vostrel-attributes-')) : null;
  try {
    const index = folder ? join(folder, 'index') : undefined;
    if (revision) await git(['read-tree', revision], { index });
    const cached = revision ? ['--cached'] : [];
    const input = paths.map((path) => `${path}\0`).join('');
    const answer = await git(['check-attr', ...cached, '-z', '--stdin', 'filter'], {
      input,
      index,
    });
    // Takes every third field, because git prints a path, an attribute and its value for each file.
    const values = answer.split('\0').filter((_part, place) => place % 3 === 2);
    // For a file with `filter=lfs`, git answers with the path, `filter` and `lfs`, so the kept
    // value is `lfs` and the check throws. `unspecified` means that no rule applies, and `unset`
    // that a rule turns the filter off.
    if (values.some((value) => value !== 'unspecified' && value !== 'unset')) {
      throwHandoffError(
        'Git LFS and custom Git filters require setup that this handoff does not support yet. No files were checked out.',
      );
    }
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true });
  }
}

/**
 * With `-v`, git marks skipped files with `S`, and writes the mark in lower case if the file is
 * also assumed unchanged. An entry with `s` therefore matches both tests.
 */
const isSkipped = (entry: string) => /^s/i.test(entry);
const isAssumedUnchanged = (entry: string) => /^[a-z]/.test(entry);
/**
 * Drops the mark and the space after it: `H src/a.ts` becomes `src/a.ts`.
 */
const pathOf = (entry: string) => entry.slice(2);

/** Clears the flags `skip-worktree` and `assume-unchanged`, which hide changes. Returns whether any were set. */
export async function clearIndexVisibilityFlags(workspace: HandoffWorkspace): Promise<boolean> {
  const entries = await workspace.list('ls-files', '-v', '-z');
  const skipped = entries.filter(isSkipped).map(pathOf);
  const assumed = entries.filter(isAssumedUnchanged).map(pathOf);
  const isSparse = () => workspace.ask('config', '--bool', 'core.sparseCheckout');
  // Throws before any flag is cleared. In a sparse checkout the skipped files are absent on
  // purpose, and without the flag git would report them as deleted.
  if (skipped.length > 0 && (await isSparse()) === 'true') {
    throwHandoffError(
      'Sparse checkouts cannot be moved automatically because intentionally absent files are not available to save. Disable sparse checkout or use a complete checkout first.',
    );
  }
  await runGitWithPaths(workspace, ['update-index', '--no-skip-worktree'], skipped);
  await runGitWithPaths(workspace, ['update-index', '--no-assume-unchanged'], assumed);
  return skipped.length > 0 || assumed.length > 0;
}

async function assertNoLargeFile(root: string, paths: readonly string[]): Promise<void> {
  const areLarge = await mapWithConcurrency(FILES_AT_ONCE, paths, async (path) => {
    const status = await readFileStatus(join(root, path));
    return status?.isFile() === true && status.size > MOST_BYTES;
  });
  // Relies on the results having the same order as the paths. If no file is too large, `indexOf`
  // gives -1 and the lookup gives undefined.
  const path = paths[areLarge.indexOf(true)];
  if (path !== undefined) {
    throwHandoffError(
      `GitHub cannot store files over 100 MiB: ${path}. Exclude generated output or use Git LFS before moving.`,
    );
  }
}

/**
 * Throws if a GitHub checkout doesn't belong to the expected repository, or contains something that a handoff can't
 * transfer.
 */
export async function assertRepository(workspace: HandoffWorkspace): Promise<void> {
  const { root, host, read, git } = workspace;
  if (!(await isRepositoryRoot(workspace))) {
    throwHandoffError('Open the repository root before moving this chat.');
  }
  const repository = parseGitHubRepositoryFullName(await read('remote', 'get-url', 'origin'));
  // Has to come before the checks of the files, so that a wrong repository is reported as such and
  // not by some problem in its contents.
  if (!repository || !isSameRepositoryName(repository, host.repository)) {
    throwHandoffError('GitHub repository changed. Reconnect the project before moving.');
  }
  await assertNoUnfinishedGitOperation(workspace);
  const entries = await workspace.list('ls-files', '-v', '-z');
  if (entries.some((entry) => isSkipped(entry) || isAssumedUnchanged(entry))) {
    throwHandoffError(
      'Remove skip-worktree and assume-unchanged index flags before moving; they can hide local edits.',
    );
  }
  // May include tracked files that have been deleted from the folder. `assertNoLargeFile` accepts
  // a missing status for them.
  const paths = splitAtNul(await git(KNOWN_AND_NEW));
  await assertSupportedAttributes(workspace, paths);
  await assertNoLargeFile(root, paths);
  // Needs a separate listing, because the file mode that identifies a submodule appears only with
  // `--stage`.
  const staged = await workspace.list('ls-files', '--stage', '-z');
  if (staged.some((entry) => entry.startsWith(SUBMODULE_ENTRY_PREFIX))) {
    throwHandoffError(
      'Submodules are not supported by GitHub handoff yet. Work locally for this repository.',
    );
  }
}

export async function assertClean({ git }: HandoffWorkspace): Promise<void> {
  // Git prints nothing for a clean checkout, so any output means changes. The explicit option
  // makes new files count even if the user's git configuration hides them; ignored files don't
  // count.
  if (await git(['status', '--porcelain', '--untracked-files=all'])) {
    throwHandoffError(
      'The checkout has unsaved changes. Save them before moving; no files were overwritten.',
    );
  }
}
