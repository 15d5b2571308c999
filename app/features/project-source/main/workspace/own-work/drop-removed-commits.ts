import { join } from 'node:path';
import {
  fetchSubmoduleCommitIfMissing,
  GIT_HOOK_TIMEOUT_MS,
  getNameOfUnfinishedGitOperation,
  hasGitEntry,
  returnOnGitError,
  runGit,
  runGitAndSplitOutputAtNul,
  VOSTREL_AUTHOR_OPTIONS,
} from '../../../../../../base/node/git';
import { createIpcFailure, type IpcFailure } from '../../../../../shared/ipc-failure';
import { findAuthorOptionsForCommit, type GitCommitOptions } from '../../publishing/commit';
import { formatCommitSubjects } from '../../publishing/commit-subjects';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { RAW_LIST } from '../worktrees/file-versions';
import { resetSubmoduleToHead } from '../worktrees/reset-submodule';
import { findUnpushedUserCommits } from './user-commits';

/** Returns git arguments that rebase the commits after `lastRemoved` onto the user's branch. */
function getRebaseArguments(branch: string, lastRemoved: string): string[] {
  return ['rebase', '--onto', branch, lastRemoved.slice(0, 10), '--autostash', '--rebase-merges'];
}
export const getCommandToDropCommits = (newBaseBranch: string, lastCommitToDrop: string): string =>
  ['git', ...getRebaseArguments(newBaseBranch, lastCommitToDrop)].join(' ');

/** Lists the submodules that differ between two commits. Throws an error if one of them can't be updated. */
async function listChangedSubmodules(worktree: string, from: string, to: string) {
  const list = ['diff-tree', '-r', ...RAW_LIST, from, to, '--'];
  const fields = await runGitAndSplitOutputAtNul(list, worktree, { encoding: 'latin1' });
  const names: string[] = [];
  // Each change has two fields: `:OLD-MODE NEW-MODE OLD-ID NEW-ID STATUS`, and the path. Submodules have mode 160000.
  for (const [index, field] of fields.entries()) {
    const [oldMode, newMode, , newCommit = ''] = field.split(' ');
    const name = fields[index + 1] ?? '';
    if (oldMode !== ':160000' && !(field.startsWith(':') && newMode === '160000')) continue;
    const path = decodeGitPath(name);
    const folder = join(worktree, path);
    const status = ['status', '--porcelain', '--ignore-submodules=none', '--', path];
    const uncommittedChanges = await runGit(['--literal-pathspecs', ...status], worktree);
    const lacksCommit =
      newMode === '160000' &&
      hasGitEntry(folder) &&
      !(await fetchSubmoduleCommitIfMissing(folder, newCommit));
    if (uncommittedChanges || lacksCommit)
      throw new Error(`The submodule ${path} can't be updated during a rebase.`);
    names.push(name);
  }
  return names;
}

/** Throws an error if merge commits contain changes of their own, which a rebase would lose. */
async function assertPlainMerges(git: (...args: string[]) => Promise<string>, lastRemoved: string) {
  const merges = ['log', '--merges', '--ancestry-path', `${lastRemoved}..HEAD`];
  // Checks first whether there are any merges, because Git before 2.36 doesn't support `--remerge-diff`.
  if (!(await git(...merges, '--format=%H', '--'))) return;
  const changed = await git(...merges, '--remerge-diff', '--format=', '--name-only', '--');
  if (changed) throw new Error(`A rebase would lose changes that merge commits made to ${changed}`);
}

/** Rebases the commits after `lastRemoved` onto `branch`. If that fails, undoes the rebase and throws an error. */
async function rebase(
  worktree: string,
  branch: string,
  lastRemoved: string,
  identityOptions: readonly string[],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, worktree, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const list = ['log', '--walk-reflogs', '--format=%H %P', 'refs/stash', '--'];
  const listStashes = async () => (await git(...list).catch(returnOnGitError(''))).split('\n');
  await assertPlainMerges(git, lastRemoved);
  const submodules = await listChangedSubmodules(worktree, lastRemoved, branch);
  const [formerHead, staged] = [await git('rev-parse', 'HEAD'), await git('write-tree')];
  const formerStashes = new Set(await listStashes());
  try {
    // Prevents git from also moving the user's own branches that contain the chat's commits.
    const setting = ['-c', 'rebase.updateRefs=false'];
    await git(...identityOptions, ...setting, ...getRebaseArguments(branch, lastRemoved));
  } catch (error) {
    await git('rebase', '--abort').catch(() => {});
    // The abort restores uncommitted changes, but not which of them were staged, so restore the index as well.
    if (!getNameOfUnfinishedGitOperation(worktree)) await git('read-tree', '--reset', staged);
    throw error;
  }
  // If git can't restore uncommitted changes after the rebase, it keeps them in a stash whose parent is `formerHead`.
  const isLeftByRebase = (stash: string) =>
    !formerStashes.has(stash) && stash.split(' ')[1] === formerHead;
  const index = (await listStashes()).findIndex(isLeftByRebase);
  if (index >= 0) {
    await git('reset', '--hard', '--quiet', formerHead);
    await git('stash', 'pop', '--index', '--quiet', `stash@{${index}}`);
    throw new Error(
      'After the rebase, the uncommitted changes could not be restored because of conflicts.',
    );
  }
  for (const name of submodules) await resetSubmoduleToHead(worktree, name);
}

/**
 * Rebases a chat's branch without the commits that the user has removed from their own branch. If that fails, returns
 * instructions for the agent. The caller must hold the checkout's lock, and ensure that no agent is working.
 */
export async function rebaseWithoutCommitsRemovedByUser(
  worktree: string,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<IpcFailure | null> {
  // Checks the branch's push remote first, then the default remote, because each may be missing different commits.
  let userCommits = await findUnpushedUserCommits(worktree, true);
  if (!userCommits.lastRemoved) userCommits = await findUnpushedUserCommits(worktree);
  const { branch, commits, lastRemoved } = userCommits;
  if (!lastRemoved) return null;
  const identityOptions =
    (await findAuthorOptionsForCommit(worktree, { resolveIdentity })) ?? VOSTREL_AUTHOR_OPTIONS;
  try {
    await rebase(worktree, branch, lastRemoved, identityOptions);
    return null;
  } catch (error) {
    console.warn(`Could not rebase ${worktree} to remove commits:`, error);
    const subjects = formatCommitSubjects(commits.filter(({ isRemoved }) => isRemoved));
    const command = getCommandToDropCommits(branch, lastRemoved);
    const instruction = `I removed these commits from ${branch}: ${subjects}. Remove them from this chat’s branch, too: run ${command}. If there are conflicts, resolve them without restoring anything that these commits added. Then reapply any changes made in merge commits that were lost in the rebase.`;
    return createIpcFailure(instruction, 'TAKEN_BACK_CONFLICTS');
  }
}
