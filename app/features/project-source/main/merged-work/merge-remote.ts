import { githubAddresses } from '../../../../../base/common/github-addresses';
import { returnOnGitError, runGit } from '../../../../../base/node/git';
import { readManagedCheckout } from '../custody/managed-checkout';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';

export interface MergeRemote extends PinnedRemote {
  /** Null where Vostrel doesn't keep the code. */
  managedRepository: string | null;
}

/** Where the merged work of a checkout is; fails when its settings leave that open. */
export async function findMergeRemote(root: string): Promise<MergeRemote> {
  const managed = await readManagedCheckout(root);
  if (managed) {
    const { remote, repository } = managed;
    if (new URL(remote.url).host === githubAddresses(process.env).host) {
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

/** The commit that the branch has there now. What the checkout knows of it stays as it is. */
export const freshlyFetchedTrunkCommit = (
  root: string,
  remote: PinnedRemote,
  trunk: string,
): Promise<string> => fetchPinnedGitBranch(root, remote, trunk, { returnCommit: true });
