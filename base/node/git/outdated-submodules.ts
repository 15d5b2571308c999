import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { getErrorMessage } from '../../common/message-of';
import { quoteForShell } from '../../common/quote-for-shell';
import { hasGitCommandSucceeded, returnOnGitError } from './git-failures';
import { findGitFolder, hasGitEntry } from './git-folder';
import { type GitRunOptions, runGit, runGitAndSplitOutputAtNul } from './run-git';
import { assertNoUncommittedWorkWouldBeLost } from './uncommitted-work';

/** The time limit for a fetch. It is short, because the first change of a chat may have to wait for the fetch. */
const FETCH_TIMEOUT_MS = 30_000;

/** Fetches a commit of a submodule if it is missing. Returns whether the submodule has the commit now. */
export async function fetchSubmoduleCommitIfMissing(
  submoduleFolder: string,
  commit: string,
): Promise<boolean> {
  const hasCommit = () =>
    hasGitCommandSucceeded(runGit(['cat-file', '-e', `${commit}^{commit}`], submoduleFolder));
  if (await hasCommit()) return true;
  const fetch = ['fetch', '--quiet', '--no-tags', '--recurse-submodules=no', 'origin'];
  // Fetches all branches first, because some hosts refuse to send a single commit. If the commit isn't part of any
  // branch, fetches only the commit afterwards.
  for (const refSpecs of [[], [commit]]) {
    let failure: string | null = null;
    try {
      await runGit([...fetch, ...refSpecs], submoduleFolder, { timeoutMs: FETCH_TIMEOUT_MS });
    } catch (error) {
      failure = getErrorMessage(error);
    }
    // Checks for the commit even after a failed fetch, which may have fetched it anyway.
    if (await hasCommit()) return true;
    if (failure !== null) {
      console.warn(`${submoduleFolder} could not be fetched:`, failure);
      break;
    }
  }
  return false;
}

/** Checks out a commit in a submodule, and fetches it first if it is missing. */
export async function checkOutSubmodule(
  root: string,
  submodulePath: string,
  commit: string,
): Promise<void> {
  const folder = join(root, submodulePath);
  const quotedFolder = quoteForShell(folder);
  if (!(await fetchSubmoduleCommitIfMissing(folder, commit))) {
    throw new Error(
      `The submodule ${submodulePath} can't be restored because its commit is missing on this computer. Run git -C ${quotedFolder} fetch, then try again.`,
    );
  }
  await runGit(['checkout', '--quiet', '--no-overwrite-ignore', '--detach', commit], folder).catch(
    (error) => {
      throw new Error(
        `The submodule ${submodulePath} can't be restored: ${getErrorMessage(error)} To restore it yourself, run git -C ${quotedFolder} checkout --no-overwrite-ignore ${commit}`,
      );
    },
  );
}

/**
 * Returns whether the project has ever used this commit of the submodule, according to the history of its current
 * branch.
 */
export async function wasSubmoduleCommitEverReferenced(
  root: string,
  submodulePath: string,
  commit: string,
): Promise<boolean> {
  const find = ['log', '--max-count=1', '--format=%H', `--find-object=${commit}`, 'HEAD', '--'];
  return Boolean(await runGit([...find, submodulePath], root).catch(returnOnGitError('')));
}

/**
 * Returns the time at which a checkout was moved to its current commit, in seconds since 1970. Returns null if the
 * reflog doesn't contain this time.
 */
async function readCheckoutTime(folder: string, commit: string): Promise<string | null> {
  const log = ['log', '--walk-reflogs', '--date=unix', '--format=%H %gd', 'HEAD', '--'];
  const moves = (await runGit(log, folder)).split('\n');
  const before = moves.findIndex((move) => !move.startsWith(commit));
  const arrival = moves.slice(0, before < 0 ? undefined : before).at(-1);
  return /@\{(\d+)\}$/.exec(arrival ?? '')?.[1] ?? null;
}

/**
 * Returns whether a submodule is at an old commit only because the project now expects a newer one. Returns false if
 * the user has checked out the old commit deliberately.
 */
async function isOutdated(root: string, name: string, expectedCommit: string): Promise<boolean> {
  const folder = join(root, name);
  const current = await runGit(['rev-parse', 'HEAD'], folder);
  const isMerging = existsSync(join(findGitFolder(root) ?? '', 'MERGE_HEAD'));
  if (!isMerging && (await runGit(['rev-parse', `HEAD:${name}`], root)) !== expectedCommit)
    return false;
  const arrival = await readCheckoutTime(folder, current);
  if (!arrival) return false;
  const previousCommit = await runGit(['rev-parse', '--verify', `HEAD@{${arrival}}:${name}`], root);
  return previousCommit !== expectedCommit && wasSubmoduleCommitEverReferenced(root, name, current);
}

/**
 * Checks out the new commits of submodules after a merge, and returns whether there were any. Git leaves submodules at
 * their old commits, so the next `git commit -a` would undo the merge's changes to submodules.
 */
export async function updateOutdatedSubmodules(
  root: string,
  { gitPath }: Pick<GitRunOptions, 'gitPath'> = {},
): Promise<boolean> {
  if (!existsSync(join(root, '.gitmodules'))) return false;
  const list = ['diff-files', '--raw', '--no-abbrev', '--ignore-submodules=dirty', '-z'];
  const fields = await runGitAndSplitOutputAtNul(list, root, { gitPath });
  let hasMoved = false;
  // Git prints two fields for each change: first the modes and object IDs, then the path. If the change is to a
  // submodule (mode 160000), the first object ID is the commit that the project expects.
  for (let index = 0; index < fields.length; index += 2) {
    const [description = '', name = ''] = fields.slice(index, index + 2);
    const expectedCommit = /^:160000 160000 (\w+) /.exec(description)?.[1];
    const folder = join(root, name);
    if (!expectedCommit || !hasGitEntry(folder)) continue;
    if (!(await isOutdated(root, name, expectedCommit).catch(() => false))) continue;
    await assertNoUncommittedWorkWouldBeLost(folder, expectedCommit, { isSwitch: true });
    await checkOutSubmodule(root, name, expectedCommit);
    hasMoved = true;
    await updateOutdatedSubmodules(folder, { gitPath });
  }
  return hasMoved;
}
