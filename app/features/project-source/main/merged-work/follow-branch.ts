import { runGit } from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';
import { readHead } from '../workspace/worktrees/take-over-state';

/**
 * Fetches the branch that is checked out from exactly this address, and brings the checkout forward to
 * it. It never makes a merge of its own. The caller holds the checkout's lock.
 */
export async function followBranch(
  root: string,
  remote: PinnedRemote,
  branch: string,
): Promise<void> {
  const before = await readHead(root);
  const fetched = await fetchPinnedGitBranch(root, remote, branch);
  const commit = await runGit(['rev-parse', '--verify', `${fetched}^{commit}`], root);
  const now = await readHead(root);
  if (now.branch !== before.branch || now.commit !== before.commit) {
    throw new Error(
      'The checkout changed while fetching. Inspect Git status before pulling again.',
    );
  }
  // Set aside and brought back, the user's changes could end as conflicts.
  await runGit(['-c', 'merge.autoStash=false', 'merge', '--ff-only', '--no-edit', commit], root);
}
