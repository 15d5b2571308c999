import { basename, dirname, resolve } from 'node:path';
import { containsMatch, createSearchPattern } from '../../../../../../base/common/search-pattern';
import { canonicalPathKey, isSameFolder } from '../../../../../../base/node/canonical-path';
import {
  assertNoGitOperationInProgress,
  assertNoUncommittedWorkWouldBeLost,
  describeGitLockHolder,
  findGitFolder,
  getBranchName,
  getCheckoutRoot,
  getIndexLockPath,
  getProjectFolderOfWorktree,
  hasGitCommandSucceeded,
  hasGitEntry,
  isChatWorktree,
  type ListedWorktree,
  parseWorktrees,
  removeStaleLock,
  returnOnGitError,
} from '../../../../../../base/node/git';
import type {
  GitBranchListing,
  GitBranchSummary,
  GitBranchSwitchRequest,
} from '../../../contract/branches';
import type { GitContext } from '../../../contract/git-context';
import { validateBranchName } from '../branch-names';
import { buildLocalContext } from '../git-context';
import { run } from '../run-command';

const LOCAL = 'refs/heads/';

/** The error for a checkout that git is changing at the moment. */
class WorktreeHandoffBlockedError extends Error {
  override readonly name = 'WorktreeHandoffBlockedError';
}

const gitIn =
  (folder: string) =>
  (...args: string[]) =>
    run('git', args, folder);

const linesOf = (output: string): string[] =>
  output
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** Returns the name of the checked-out branch, or “HEAD” if there is none. Throws if the repository has no commit. */
const currentBranchOf = async (folder: string): Promise<string> =>
  getBranchName(await run('git', ['rev-parse', '--symbolic-full-name', 'HEAD'], folder));

/**
 * Finds the working tree of a repository whose git folder is stored outside it. For such a repository, `git worktree
 * list` returns the git folder instead of the working tree.
 */
async function findWorkingTree(listed: ListedWorktree, folder: string): Promise<ListedWorktree> {
  if (listed.isBare || hasGitEntry(listed.path)) return listed;
  const topLevelFolder = await run(
    'git',
    ['--git-dir=.', 'rev-parse', '--show-toplevel'],
    listed.path,
  ).catch(returnOnGitError(''));
  if (!topLevelFolder) return listed;
  const requestedCheckout = getCheckoutRoot(folder);
  // Git knows the main checkout's folder only if `core.worktree` is set, so also tries the checkout that contains
  // `folder`.
  const candidates = [topLevelFolder, requestedCheckout];
  if (isChatWorktree(requestedCheckout)) {
    candidates.push(getProjectFolderOfWorktree(requestedCheckout));
  }
  const path = candidates.find((candidate) => isSameFolder(findGitFolder(candidate), listed.path));
  return path ? { ...listed, path } : { ...listed, isBare: true };
}

/** Lists the checkouts of a repository, starting with the main one. Some of the folders may no longer exist. */
export async function listWorktrees(folder: string): Promise<ListedWorktree[]> {
  const output = await run('git', ['worktree', 'list', '--porcelain', '-z'], folder);
  const [mainCheckout, ...linkedWorktrees] = parseWorktrees(output);
  if (!mainCheckout) return [];
  return [await findWorkingTree(mainCheckout, folder), ...linkedWorktrees];
}

/** Returns the folder of the repository's main checkout for any of its worktrees. */
async function primaryCheckoutPath(folder: string): Promise<string> {
  const output = await run('git', ['rev-parse', '--git-common-dir'], folder).catch(
    returnOnGitError(''),
  );
  if (!output) return folder;
  const gitFolder = resolve(folder, output);
  return basename(gitFolder) === '.git' ? dirname(gitFolder) : folder;
}

/** Returns the branches that are checked out in linked worktrees. Git doesn't allow them in a second checkout. */
async function checkedOutWorktreeBranches(folder: string): Promise<Set<string>> {
  const [checkouts, mainCheckout] = await Promise.all([
    listWorktrees(folder).catch(returnOnGitError([])),
    primaryCheckoutPath(folder),
  ]);
  const mainCheckoutKey = canonicalPathKey(mainCheckout);
  const branches = new Set<string>();
  for (const { path, branch } of checkouts) {
    if (branch && canonicalPathKey(path) !== mainCheckoutKey) branches.add(branch);
  }
  return branches;
}

/**
 * Lists the local branches whose names match `query`. Leaves out branches of linked worktrees, because git doesn't
 * allow a second checkout of them.
 */
export async function listGitBranchesForProject(
  folder: string,
  query = '',
): Promise<GitBranchListing> {
  const git = gitIn(folder);
  const [currentBranch, branchesOfWorktrees, refs] = await Promise.all([
    currentBranchOf(folder).catch(returnOnGitError(null)),
    checkedOutWorktreeBranches(folder),
    git('for-each-ref', 'refs/heads', '--format=%(refname)'),
  ]);
  const searchPattern = createSearchPattern(query);
  const names = linesOf(refs)
    .map(getBranchName)
    .filter((name) => !branchesOfWorktrees.has(name) && containsMatch(name, searchPattern));
  const branches = names.map((name) => ({ name, current: name === currentBranch }));
  return { branches, currentBranch };
}

/** Returns the ref from which a new branch starts: the local base branch, or the one on a remote. */
export async function resolveBranchStartPoint(folder: string, branch: string): Promise<string> {
  const exists = (ref: string) =>
    hasGitCommandSucceeded(run('git', ['show-ref', '--verify', ref], folder));
  const localRef = LOCAL + branch;
  if (await exists(localRef)) return localRef;
  const remoteRef = `refs/remotes/origin/${branch}`;
  if (await exists(remoteRef)) return remoteRef;
  return branch;
}

const hasConflicts = async (folder: string): Promise<boolean> =>
  Boolean(await run('git', ['ls-files', '--unmerged'], folder));

/** Throws if a git operation such as a merge is in progress in this folder, or if there are conflicts. */
export async function ensureSafeCheckout(folder: string): Promise<void> {
  await assertNoGitOperationInProgress(
    folder,
    'A merge, rebase, cherry-pick, or revert is in progress. Finish it before switching branches.',
  );
  const lock = getIndexLockPath(folder);
  const isUnlocked = await removeStaleLock(lock);
  if (!isUnlocked) {
    const program = await describeGitLockHolder(lock, folder);
    throw new WorktreeHandoffBlockedError(
      `${program} is actively writing this worktree. Wait for it to stop, then retry.`,
    );
  }
  if (await hasConflicts(folder)) {
    throw new Error("Can't switch branches until file conflicts are resolved.");
  }
}

async function switchTo(folder: string, start: string, ...flags: string[]): Promise<void> {
  await assertNoUncommittedWorkWouldBeLost(folder, start, { isSwitch: true });
  // This option keeps git from overwriting an ignored file, such as one with secrets, that the other branch tracks.
  await run('git', ['switch', '--no-overwrite-ignore', ...flags], folder);
}

/** Creates a branch from the base branch, or from the current branch if no base is given, and switches to it. */
async function switchToNewBranch(
  folder: string,
  newBranch: string,
  baseBranch: string | null | undefined,
): Promise<void> {
  const name = await validateBranchName(folder, newBranch, 'New branch');
  const base = baseBranch && (await validateBranchName(folder, baseBranch, 'Base branch'));
  const currentBranch = await currentBranchOf(folder).catch(returnOnGitError('HEAD'));
  if (currentBranch === 'HEAD') {
    throw new Error('Check out an existing branch before creating a new branch in Vostrel.');
  }
  const start = base ? await resolveBranchStartPoint(folder, base) : LOCAL + currentBranch;
  // `start` is passed twice: for the check of uncommitted work, and as an argument of `git switch`.
  await switchTo(folder, start, '--no-track', '-c', name, start);
}

async function switchToExistingBranch(folder: string, branch: string): Promise<void> {
  const name = await validateBranchName(folder, branch);
  const ref = LOCAL + name;
  await run('git', ['show-ref', '--verify', ref], folder);
  await switchTo(folder, ref, name);
}

export async function switchGitBranchForProject(
  folder: string,
  { newBranch, baseBranch, branch }: GitBranchSwitchRequest,
): Promise<{ context: GitContext }> {
  await ensureSafeCheckout(folder);
  if (newBranch) await switchToNewBranch(folder, newBranch, baseBranch);
  else if (branch) await switchToExistingBranch(folder, branch);
  else throw new Error('Branch is required');
  return { context: await buildLocalContext(folder) };
}

const SUMMARISED_PATHS = 10;

/** Lists the commits and changed files that the checked-out branch has in addition to its base branch. */
export async function summarizeGitBranch(
  folder: string,
  baseBranch: string,
): Promise<GitBranchSummary> {
  const git = gitIn(folder);
  const name = await validateBranchName(folder, baseBranch, 'Base branch');
  const base = await resolveBranchStartPoint(folder, name);
  const textOf = (...args: string[]) => git(...args).catch(() => '');
  const [branch, subjects, paths, diffstat] = await Promise.all([
    currentBranchOf(folder),
    textOf('log', '--format=%s', `${base}..HEAD`),
    textOf('diff', '--name-only', `${base}...HEAD`),
    textOf('diff', '--shortstat', `${base}...HEAD`),
  ]);
  const changedFiles = linesOf(paths);
  const branchDiffSummary = changedFiles.slice(0, SUMMARISED_PATHS).join(', ');
  return { branch, commits: linesOf(subjects), changedFiles, diffstat, branchDiffSummary };
}
