import {
  assertNoUncommittedWorkWouldBeLost,
  GIT_HOOK_TIMEOUT_MS,
  hasGitCommandSucceeded,
  runGit,
} from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';
import { readHead } from '../workspace/worktrees/copy-checkout-state';
import { fastForwardAndDeleteRemovedSubmodules } from './former-submodules';
import { fastForwardKeepingSecretFiles } from './keep-private-files';

/** Moves a checkout forward from its current commit to a later one. */
type MoveForward = (root: string, commit: string) => Promise<unknown>;

/** Fast-forwards with git, which fails if this would overwrite a changed file. */
export const fastForward: MoveForward = async (root, commit) => {
  await assertNoUncommittedWorkWouldBeLost(root, commit);
  // `--quiet` keeps git from listing all changed files, which can be more output than is allowed.
  const flags = ['--quiet', '--ff-only', '--no-edit', '--no-overwrite-ignore'];
  return runGit(['merge', ...flags, commit], root, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
};

/**
 * Fetches the checked-out branch from the address in `remote`, and fast-forwards the checkout. With `lastCommit`, stops
 * at that commit, even if newer ones were pushed. The caller must hold the checkout's lock.
 */
export async function fetchAndFastForward(
  root: string,
  remote: PinnedRemote,
  branch: string,
  moveForward = fastForward,
  stopAtCommit: string | null = null,
): Promise<void> {
  const before = await readHead(root);
  const fetched = await fetchPinnedGitBranch(root, remote, branch);
  const commit =
    stopAtCommit ?? (await runGit(['rev-parse', '--verify', `${fetched}^{commit}`], root));
  if (stopAtCommit) {
    const isAncestor = runGit(['merge-base', '--is-ancestor', stopAtCommit, fetched], root);
    const isOnBranch = await hasGitCommandSucceeded(isAncestor);
    if (!isOnBranch) {
      throw new Error(
        `Commits on ${branch} were replaced by a force push before the person who hosts this chat answered the permission request. Try again.`,
      );
    }
  }
  const after = await readHead(root);
  if (after.branch !== before.branch || after.commit !== before.commit) {
    throw new Error(
      'The checkout changed while fetching. Inspect Git status before pulling again.',
    );
  }
  await fastForwardKeepingSecretFiles(root, commit, () =>
    fastForwardAndDeleteRemovedSubmodules(root, commit, () => moveForward(root, commit)),
  );
}
