import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  getMergeRepository,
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

/** What a guest's operation brings to a folder of the host. */
export interface Brought {
  /** The commit that the host is shown: no other may come. */
  commit: string;
  folder: string;
  /** The files there, as git knows them, before and after it. */
  before: string;
  after: string;
}

const inScopeOf = <Result>(request: HostActionRequest, find: () => Promise<Result>) =>
  withRepositoryApplicationRequest(
    request,
    request.payload?.repositoryClientEnabled === true,
    find,
  );

/** What a pull would bring now. The checkout stays as it is. */
export const findPulled = (request: HostActionRequest, root: string): Promise<Brought> =>
  inScopeOf(request, async () => {
    const { branch, remote: name, url } = await authorizedGitSource(root, request.payload ?? {});
    const commit = await fetchPinnedGitBranch(root, { name, url }, branch, { returnCommit: true });
    return { commit, folder: root, before: 'HEAD', after: commit };
  });

/** The pull request that an operation merges; null for none. */
export function mergedBy({ operationName, payload = {} }: HostActionRequest): unknown {
  if (operationName === 'github.pr.merge') return payload.number;
  const isMerge = operationName === 'git.action' && payload.operation === 'merge-pr';
  return isMerge ? payload.prNumber : null;
}

/**
 * What a merge would bring to the project's own folder, which follows it: also what others have merged since the
 * folder was last there.
 */
export const findMerged = (
  request: HostActionRequest,
  root: string,
  pullRequests: Pick<PullRequests, 'readDetails'>,
): Promise<Brought> =>
  inScopeOf(request, async () => {
    const number = validPrNumber(mergedBy(request));
    if (!number) throw invalidArgument('PR number is required to merge.');
    const read = await pullRequests.readDetails(root, number);
    if (!read.success) throw new Error(read.error);
    const { baseBranch, headSha } = read.pullRequest;
    const remote = await findMergeRemote(root);
    const commit = headSha && (await headOfMerged(root, remote, { number, headSha }));
    if (!commit || !baseBranch) throw new Error('The PR head could not be verified.');
    const seen = textOf(request.payload ?? {}, 'prHeadSha');
    if (commit !== headSha || (seen && seen !== commit)) throw staleState(NEW_COMMITS);

    const { repoRoot: folder } = await findCheckout(root, root);
    const base = await freshlyFetchedTrunkCommit(folder, remote, baseBranch);
    const shared = ['merge-base', `refs/heads/${baseBranch}`, base];
    const before = (await runGit(shared, folder).catch(returnOnGitError(''))) || base;
    const merged = await mergeTrees(await getMergeRepository(folder), { base, head: commit });
    return { commit, folder, before, after: 'tree' in merged ? merged.tree : commit };
  });
