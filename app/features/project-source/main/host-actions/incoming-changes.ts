import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  getRepositoryForMerge,
  mergeTrees,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import { withRepositoryApplicationRequest } from '../custody/repository-application';
import { fetchMergedPullRequestHead } from '../merged-work/last-merged-commit';
import { findPullRequestRemote, freshlyFetchedTrunkCommit } from '../merged-work/merge-remote';
import { validPrNumber } from '../workspace/actions/pull-request-metadata';
import { NEW_COMMITS, type PullRequestService } from '../workspace/observation/pull-requests';
import { findCheckout } from '../workspace/worktrees/checkout';
import { getAuthorizedRemoteBranch } from './authorized-target';
import { getTextOrEmpty, invalidArgument, staleState } from './host-operation';

/**
 * The changes that a pull or merge would make in a folder on this computer. A collaborator has requested this operation
 * from another computer.
 */
export interface IncomingChanges {
  /** The only commit that may be pulled or merged. */
  commit: string;
  folder: string;
  before: string;
  after: string;
}

const runForRequest = <Result>(request: HostActionRequest, find: () => Promise<Result>) =>
  withRepositoryApplicationRequest(
    request,
    request.payload?.repositoryClientEnabled === true,
    find,
  );

/** Returns the changes that a pull would make now, without changing the checkout. */
export const fetchIncomingChanges = (
  request: HostActionRequest,
  root: string,
): Promise<IncomingChanges> =>
  runForRequest(request, async () => {
    const {
      branch,
      remote: name,
      url,
    } = await getAuthorizedRemoteBranch(root, request.payload ?? {});
    const commit = await fetchPinnedGitBranch(root, { name, url }, branch, { returnCommit: true });
    return { commit, folder: root, before: 'HEAD', after: commit };
  });

/** Returns the pull request that an operation merges, or null if it merges none. */
export function mergedBy({ operationName, payload = {} }: HostActionRequest): unknown {
  if (operationName === 'github.pr.merge') return payload.number;
  const isMerge = operationName === 'git.action' && payload.operation === 'merge-pr';
  return isMerge ? payload.prNumber : null;
}

/**
 * Returns the changes that merging a pull request would make in the project folder. They include changes by others that
 * the folder doesn't have yet.
 */
export const previewMerge = (
  request: HostActionRequest,
  root: string,
  pullRequests: Pick<PullRequestService, 'readDetails'>,
): Promise<IncomingChanges> =>
  runForRequest(request, async () => {
    const number = validPrNumber(mergedBy(request));
    if (!number) throw invalidArgument('PR number is required to merge.');
    const details = await pullRequests.readDetails(root, number);
    if (!details.success) throw new Error(details.error);
    const { baseBranch, headSha } = details.pullRequest;
    const remote = await findPullRequestRemote(root);
    const commit = headSha && (await fetchMergedPullRequestHead(root, remote, { number, headSha }));
    if (!commit || !baseBranch) throw new Error('The PR head could not be verified.');
    const expectedCommit = getTextOrEmpty(request.payload ?? {}, 'prHeadSha') || headSha;
    if (commit !== headSha || commit !== expectedCommit) throw staleState(NEW_COMMITS);

    const { repoRoot: folder } = await findCheckout(root, root);
    const base = await freshlyFetchedTrunkCommit(folder, remote, baseBranch);
    const findCommonCommit = runGit(['merge-base', `refs/heads/${baseBranch}`, base], folder);
    const before = (await findCommonCommit.catch(returnOnGitError(''))) || base;
    const repository = await getRepositoryForMerge(folder);
    const merged = await mergeTrees(repository, { base, head: commit });
    return { commit, folder, before, after: 'tree' in merged ? merged.tree : commit };
  });
