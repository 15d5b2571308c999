import type { NormalizedPullRequest } from './pull-request-records';
import type { CreatedPullRequest, CreatePullRequest } from './repository-adapter';
import { RepositoryFailure, unknownWrite } from './repository-failure';
import { writeAndConfirm } from './write-and-confirm';

interface PullRequestCreation {
  /** Returns the open pull request between these branches, or null. */
  findOpen: () => Promise<NormalizedPullRequest | null>;
  create: () => Promise<unknown>;
  /** Reads the current state of the pull request that `create` has returned. */
  readPullRequestFromResponse: (answer: unknown) => Promise<NormalizedPullRequest>;
}

type Found = Pick<CreatedPullRequest, 'disposition'> & { pr: NormalizedPullRequest | null };

/**
 * Creates a pull request, or returns the open one between the same branches. This prevents duplicates if the response
 * to an earlier attempt was lost.
 */
export async function createOrReusePullRequest(
  { head, base }: CreatePullRequest,
  { findOpen, create, readPullRequestFromResponse }: PullRequestCreation,
): Promise<{ created: CreatedPullRequest; pr: NormalizedPullRequest }> {
  const hasRequestedBranches = (pr: NormalizedPullRequest) => pr.head === head && pr.base === base;
  const createResult = (pr: NormalizedPullRequest, disposition: Found['disposition']) => {
    const { pr_number, url, head_sha } = pr;
    return { pr, created: { pr_number, url, head, base, head_sha, disposition } };
  };

  const openPullRequest = await findOpen();
  if (openPullRequest) {
    if (hasRequestedBranches(openPullRequest)) return createResult(openPullRequest, 'reused');
    const message = 'The matching PR has different branches.';
    throw new RepositoryFailure('REMOTE_MISMATCH', message);
  }

  const { pr, disposition } = await writeAndConfirm<unknown, Found>({
    write: create,
    readBack: async (response) => {
      const createdPullRequest =
        response === undefined
          ? null
          : await readPullRequestFromResponse(response).catch(() => null);
      if (createdPullRequest) return { pr: createdPullRequest, disposition: 'created' };
      return { pr: await findOpen(), disposition: 'reused' };
    },
    isDone: (state) => state.pr !== null && hasRequestedBranches(state.pr),
  });
  if (!pr) throw unknownWrite();
  return createResult(pr, disposition);
}
