import type { IpcResult } from '../../../../shared/ipc-result';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { recordBranchToPull } from '../merged-work/pending-updates';
import { NEW_COMMITS, type PullRequestToMerge } from '../workspace/observation/pull-requests';
import type { ManagedHostClient } from './managed-host-client';
import {
  convertVostrelGitPr,
  findVostrelGitMergeObstacle,
  matchesPr,
} from './managed-pull-request';

type MergedPr = IpcResult<{ pr: PullRequestInfo; existing?: boolean; message: string }>;

/**
 * The error message if the connection was lost while Vostrel Git merged a pull request. The window shows the pull
 * request's new state as soon as Vostrel Git can be reached again.
 */
const MERGE_RESULT_UNKNOWN =
  'The connection to Vostrel Git was lost during the merge. Vostrel will show here whether this PR was merged.';

/**
 * Merges the pull request, unless it has newer commits than the user has seen. If the response is lost but the pull
 * request was merged, this counts as a success.
 */
export async function mergeVostrelGitPr(
  host: ManagedHostClient,
  { number, method, expectedHead }: PullRequestToMerge,
): Promise<MergedPr> {
  const { repository } = host.checkout;
  const initialPr = await host.read(number);
  const obstacle = findVostrelGitMergeObstacle(initialPr, repository);
  if (obstacle) throw new Error(obstacle);
  const pr = convertVostrelGitPr(initialPr, repository);
  if (pr.state === 'MERGED') {
    return { success: true, existing: true, pr, message: `PR #${number} was already merged.` };
  }
  if (expectedHead && pr.headSha !== expectedHead) throw new Error(NEW_COMMITS);
  const message = `Merged PR #${number}.`;
  const { headSha = '', headBranch = '', baseBranch = '' } = pr;
  await recordBranchToPull(host.checkout.root, baseBranch);
  try {
    await host.ask({ action: 'merge', number, method, expected_head: headSha });
    return { success: true, pr: { ...pr, state: 'MERGED' }, message };
  } catch (error) {
    const currentRecord = await host.read(number).catch(() => null);
    if (!currentRecord) throw new Error(MERGE_RESULT_UNKNOWN);
    const target = { repository, branch: headBranch, base: baseBranch };
    if (!matchesPr(currentRecord, target)) throw error;
    const currentPr = convertVostrelGitPr(currentRecord, repository);
    const isMerged = currentPr.state === 'MERGED' && currentPr.headSha === headSha;
    if (!isMerged) throw error;
    return { success: true, existing: true, pr: currentPr, message };
  }
}
