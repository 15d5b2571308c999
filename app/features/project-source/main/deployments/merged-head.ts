import { checkedOutBranch } from '../workspace/git-context';
import type { DeploymentPublisherOptions } from './publisher-options';

/** The last commit of a workspace's branch that a pull request has brought into the trunk; null without one. */
export async function findMergedHead(
  workspace: string,
  trunk: string,
  { pullRequests }: Pick<DeploymentPublisherOptions, 'pullRequests'>,
): Promise<string | null> {
  const branch = await checkedOutBranch(workspace);
  if (!branch || branch === trunk) return null;
  const found = await pullRequests
    .lookUp(workspace, { branch, baseBranch: trunk })
    .catch(() => null);
  const pr = found?.pr;
  return pr?.state === 'MERGED' && pr.baseBranch === trunk ? (pr.headSha ?? null) : null;
}
