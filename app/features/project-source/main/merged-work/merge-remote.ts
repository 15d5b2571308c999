import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { returnOnGitError, runGit } from '../../../../../base/node/git';
import { readVostrelGitCheckout } from '../custody/managed-checkout';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';

export interface PullRequestRemote extends PinnedRemote {
  /** The repository on Vostrel Git, or null if the code is stored elsewhere. */
  managedRepository: string | null;
}

/** Returns the remote on which a checkout's pull requests are merged. Fails if “origin” has several addresses. */
export async function findPullRequestRemote(root: string): Promise<PullRequestRemote> {
  const managed = await readVostrelGitCheckout(root);
  if (managed) {
    const { remote, repository } = managed;
    if (new URL(remote.url).host === getGitHubAddresses(process.env).host) {
      throw new Error('The managed checkout points to GitHub instead of Vostrel Git.');
    }
    return { ...remote, managedRepository: repository };
  }
  const urls = await runGit(['remote', 'get-url', '--all', 'origin'], root).catch(
    returnOnGitError(''),
  );
  if (!urls || urls.includes('\n')) {
    throw new Error('The Git fetch destination differs from the verified PR repository.');
  }
  return { name: 'origin', url: urls, managedRepository: null };
}

/** Fetches a branch, and returns its current commit on the remote. Doesn't update the remote-tracking branch. */
export const freshlyFetchedTrunkCommit = (
  root: string,
  remote: PinnedRemote,
  branch: string,
): Promise<string> => fetchPinnedGitBranch(root, remote, branch, { returnCommit: true });
