import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  getRepositoryForMerge,
  mergeTrees,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import { withRepositoryApplicationRequest } from '../custody/repository-application';
import { findMergeRemote, freshlyFetchedTrunkCommit } from '../merged-work/merge-remote';
import { headOfMerged } from '../merged-work/merged-head';
import { validPrNumber } from '../workspace/actions/pull-request-metadata';
import { NEW_COMMITS, type PullRequests } from '../workspace/observation/pull-requests';
import { findCheckout } from '../workspace/worktrees/checkout';
import { authorizedGitSource } from './authorized-target';
import { invalidArgument, staleState, textOf } from './host-operation';

/** The changes that a collaborator's pull or merge would bring into a folder on this computer. */
export interface Brought {
  /** The commit that is shown to the host. Only this commit may be merged. */
  commit: string;
  folder: string;
  /** The commits or trees before and after the operation, to compare their files. */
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
export const findPulled = (request: HostActionRequest, root: string): Promise<Brought> =>
  runForRequest(request, async () => {
    const { branch, remote: name, url } = await authorizedGitSource(root, request.payload ?? {});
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
export const findMerged = (
  request: HostActionRequest,
  root: string,
  pullRequests: Pick<PullRequests, 'readDetails'>,
): Promise<Brought> =>
  runForRequest(request, async () => {
    const number = validPrNumber(mergedBy(request));
    if (!number) throw invalidArgument('PR number is required to merge.');
    const read = await pullRequests.readDetails(root, number);
    if (!read.success) throw new Error(read.error);
    const { baseBranch, headSha } = read.pullRequest;
    const remote = await findMergeRemote(root);
    const commit = headSha && (await headOfMerged(root, remote, { number, headSha }));
    if (!commit || !baseBranch) throw new Error('The PR head could not be verified.');
    const expected = textOf(request.payload ?? {}, 'prHeadSha');
    if (commit !== headSha || (expected && expected !== commit)) throw staleState(NEW_COMMITS);

    const { repoRoot: folder } = await findCheckout(root, root);
    const base = await freshlyFetchedTrunkCommit(folder, remote, baseBranch);
    const shared = ['merge-base', `refs/heads/${baseBranch}`, base];
    const before = (await runGit(shared, folder).catch(returnOnGitError(''))) || base;
    const merged = await mergeTrees(await getRepositoryForMerge(folder), { base, head: commit });
    return { commit, folder, before, after: 'tree' in merged ? merged.tree : commit };
  });
