import { resolve } from 'node:path';
import { succeeds } from '../../../../../base/common/succeeds';
import {
  GIT_HOOK_TIMEOUT_MS,
  mergeTrees,
  resolvedGitPath,
  runGit,
} from '../../../../../base/node/git';
import type { PinnedRemote } from '../custody/pinned-remote';
import { findMissingIdentity, type GitCommitOptions } from '../publishing/commit';
import { fastForward } from './follow-branch';
import { followSubmodules } from './follow-submodules';
import { freshlyFetchedTrunkCommit } from './merge-remote';

interface MergedWork {
  /** The last commit of the checkout's branch that a pull request has brought into the trunk. */
  mergedHead: string;
  remote: PinnedRemote;
  trunk: string;
}

async function join(
  root: string,
  { mergedHead, remote, trunk: name }: MergedWork,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, root, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const contains = (commit: string, other: string) =>
    succeeds(git('merge-base', '--is-ancestor', other, commit));
  const tip = await git('rev-parse', 'HEAD');
  const isNews = tip !== mergedHead && (await contains(tip, mergedHead));
  if (!isNews) return;
  const trunk = await freshlyFetchedTrunkCommit(root, remote, name);
  if (await contains(tip, trunk)) return;

  const identity = (await findMissingIdentity(git, process.env, resolveIdentity)) ?? [];
  const commit = (tree: string, ...parents: string[]) => {
    const message = ['-m', 'Go on from the merged pull request'];
    return git(
      ...identity,
      ...['commit-tree', tree],
      ...parents.flatMap((one) => ['-p', one]),
      ...message,
    );
  };
  const gitFolder = resolve(root, await git('rev-parse', '--git-common-dir'));
  const repository = { gitPath: resolvedGitPath, gitFolder, env: process.env };
  const base = await commit(`${trunk}^{tree}`, mergedHead);
  const merged = await mergeTrees(repository, { base, head: tip });
  if ('conflicts' in merged) return;
  await fastForward(root, await commit(merged.tree, tip, trunk));
  await followSubmodules(root, tip);
}

/**
 * Lets a branch go on whose pull request was merged. The trunk has its work as another commit: without
 * this, git would take each further change of the same lines for a conflict, and bring back what was
 * taken back there. Where the two do conflict, the branch stays as it is.
 */
export const joinMergedWork = (...work: Parameters<typeof join>): Promise<void> =>
  join(...work).catch((error) => {
    console.warn('[pull-requests] a branch could not go on from its merged work:', error);
  });
