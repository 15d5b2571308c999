import { succeeds } from '../../../../../base/common/succeeds';
import {
  GIT_HOOK_TIMEOUT_MS,
  getMergeRepository,
  isConfirmedByGit,
  isKnownNewerThanMergeBase,
  mergeTrees,
  runGit,
} from '../../../../../base/node/git';
import type { PullRequestInfo } from '../../contract/pull-requests';
import type { PinnedRemote } from '../custody/pinned-remote';
import { findMissingIdentity, type GitCommitOptions } from '../publishing/commit';
import { fastForward } from './follow-branch';
import { followSubmodules } from './follow-submodules';
import { freshlyFetchedTrunkCommit } from './merge-remote';
import { headOfMerged } from './merged-head';

interface MergedWork {
  /** The newest pull request of the checkout's branch that was merged into the trunk. */
  merged: Pick<PullRequestInfo, 'number' | 'headSha'>;
  remote: PinnedRemote;
  trunk: string;
  /** What the trunk was just seen to have there. */
  trunkCommit?: string;
}

async function join(
  root: string,
  { merged: pullRequest, remote, trunk: name, trunkCommit = '' }: MergedWork,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, root, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const contains = (commit: string, other: string) =>
    isConfirmedByGit(git('merge-base', '--is-ancestor', other, commit));
  const tip = await git('rev-parse', 'HEAD');
  const known = await headOfMerged(root, remote, pullRequest);
  if (!known || (await contains(known, tip))) return;
  const isHere = trunkCommit && (await succeeds(git('cat-file', '-e', trunkCommit)));
  const trunk = isHere ? trunkCommit : await freshlyFetchedTrunkCommit(root, remote, name);
  if ((await contains(tip, trunk)) || (await contains(trunk, known))) return;

  const [commits, repository] = [{ base: trunk, head: tip, known }, await getMergeRepository(root)];
  if (!(await isKnownNewerThanMergeBase(repository, commits))) return;
  const merged = await mergeTrees(repository, commits);
  if ('conflicts' in merged) return;
  const identity = (await findMissingIdentity(root, { resolveIdentity })) ?? [];
  const both = ['-p', tip, '-p', trunk, '-m', 'Go on from the merged pull request'];
  await fastForward(root, await git(...identity, 'commit-tree', merged.tree, ...both));
  await followSubmodules(root, tip);
  // Else all that has come with the trunk would count as the branch's own.
  await git('update-ref', `refs/remotes/${remote.name}/${name}`, trunk);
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
