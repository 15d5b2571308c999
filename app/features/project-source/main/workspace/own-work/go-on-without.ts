import { join } from 'node:path';
import {
  ensureSubmoduleCommit,
  findUnfinishedOperation,
  GIT_HOOK_TIMEOUT_MS,
  hasGitEntry,
  listWithGit,
  returnOnGitError,
  runGit,
  VOSTREL_AUTHOR_OPTIONS,
} from '../../../../../../base/node/git';
import { createIpcFailure, type IpcFailure } from '../../../../../shared/ipc-failure';
import { findMissingIdentity, type GitCommitOptions } from '../../publishing/commit';
import { nameCommits } from '../../publishing/name-commits';
import { readablePath } from '../checkpoints/checkpoint-git';
import { RAW_LIST } from '../worktrees/file-versions';
import { putSubmoduleBack } from '../worktrees/submodule-at-commit';
import { findOwnCommits } from './own-commits';

/** How a chat goes on without the commits of its user up to this one, on his branch as it is now. */
function rebaseArgs(branch: string, last: string): string[] {
  return ['rebase', '--onto', branch, last.slice(0, 10), '--autostash', '--rebase-merges'];
}
export const rebaseWithout = (branch: string, last: string): string =>
  ['git', ...rebaseArgs(branch, last)].join(' ');

/** The submodules that differ between two commits. Fails where they can't be brought from one to the other. */
async function listOtherSubmodules(worktree: string, from: string, to: string): Promise<string[]> {
  const list = ['diff-tree', '-r', ...RAW_LIST, from, to, '--'];
  const fields = await listWithGit(list, worktree, { encoding: 'latin1' });
  const names: string[] = [];
  for (const [place, field] of fields.entries()) {
    const [mode, newMode, , commit = ''] = field.split(' ');
    const name = fields[place + 1] ?? '';
    if (mode !== ':160000' && !(field.startsWith(':') && newMode === '160000')) continue;
    const path = readablePath(name);
    const folder = join(worktree, path);
    const status = ['status', '--porcelain', '--ignore-submodules=none', '--', path];
    const isOpen = await runGit(['--literal-pathspecs', ...status], worktree);
    const lacksIt =
      newMode === '160000' && hasGitEntry(folder) && !(await ensureSubmoduleCommit(folder, commit));
    if (isOpen || lacksIt) throw new Error(`The submodule ${path} can't go along.`);
    names.push(name);
  }
  return names;
}

/** Fails if merges have changes of their own: a rebase makes them anew, without these. */
async function assertPlainMerges(git: (...args: string[]) => Promise<string>, last: string) {
  const merges = ['log', '--merges', '--ancestry-path', `${last}..HEAD`];
  // Git older than 2.36 can't show such changes.
  if (!(await git(...merges, '--format=%H', '--'))) return;
  const changed = await git(...merges, '--remerge-diff', '--format=', '--name-only', '--');
  if (changed) throw new Error(`Merges here have changes of their own: ${changed}`);
}

/** Fails where that conflicts with the chat's work, which is then as it was. */
async function rebase(
  worktree: string,
  branch: string,
  last: string,
  identity: readonly string[],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, worktree, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  // All checkouts of the repository have them in common, and any of them can get one meanwhile.
  const list = ['log', '--walk-reflogs', '--format=%H %P', 'refs/stash', '--'];
  const listStashes = async () => (await git(...list).catch(returnOnGitError(''))).split('\n');
  await assertPlainMerges(git, last);
  const submodules = await listOtherSubmodules(worktree, last, branch);
  const [before, staged] = [await git('rev-parse', 'HEAD'), await git('write-tree')];
  const known = new Set(await listStashes());
  try {
    // Its user may have put a branch of his own on the chat's work.
    const setting = ['-c', 'rebase.updateRefs=false'];
    await git(...identity, ...setting, ...rebaseArgs(branch, last));
  } catch (error) {
    await git('rebase', '--abort').catch(() => {});
    if (!findUnfinishedOperation(worktree)) await git('read-tree', '--reset', staged);
    throw error;
  }
  // Git keeps there what lay open, and no longer fits.
  const isOfChat = (stash: string) => !known.has(stash) && stash.split(' ')[1] === before;
  const place = (await listStashes()).findIndex(isOfChat);
  if (place >= 0) {
    await git('reset', '--hard', '--quiet', before);
    await git('stash', 'pop', '--index', '--quiet', `stash@{${place}}`);
    throw new Error('What lies open in this chat conflicts with it.');
  }
  for (const name of submodules) await putSubmoduleBack(worktree, name);
}

/**
 * Lets a chat go on without what its user has taken back. Answers what its agent is to do where that conflicts with its
 * work. The caller holds the checkout's lock, and no agent works there.
 */
export async function leaveTakenBack(
  worktree: string,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<IpcFailure | null> {
  const ofPush = await findOwnCommits(worktree, true);
  const found = ofPush.lastTakenBack ? ofPush : await findOwnCommits(worktree);
  const { branch, commits, lastTakenBack } = found;
  if (!lastTakenBack) return null;
  const identity =
    (await findMissingIdentity(worktree, { resolveIdentity })) ?? VOSTREL_AUTHOR_OPTIONS;
  try {
    await rebase(worktree, branch, lastTakenBack, identity);
    return null;
  } catch (error) {
    console.warn(`The chat in ${worktree} could not go on without what was taken back:`, error);
    const named = nameCommits(commits.filter(({ isTakenBack }) => isTakenBack));
    const command = rebaseWithout(branch, lastTakenBack);
    return createIpcFailure(
      `This chat still has what I have taken back on ${branch}: ${named}. Go on without that: run ${command}, resolve the conflicts, and keep what merges here have changed themselves.`,
      'TAKEN_BACK_CONFLICTS',
    );
  }
}
