/*
 * Offers the pull request operations for a checkout whose repository is on Vostrel Git. Each call
 * reads the checkout again and builds its own host client, so nothing is cached between calls.
 * Looking up a branch's pull request or its merged one treats a checkout without such a repository
 * as having none, while the other operations throw. Creating and merging turn errors into failure
 * results, push the base branch first, and hold the project's Git lock only for the final step.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import { runGit, withProjectGitLock } from '../../../../../base/node/git';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { PullRequestLookup } from '../../contract/pull-requests';
import {
  type ManagedCheckout,
  readBranchAndAssertExpected,
  readVostrelGitCheckout,
} from '../custody/managed-checkout';
import { pushBaseBranch } from '../custody/push-base-branch';
import { repositoryApplicationSignal } from '../custody/repository-application';
import { connectToVostrelGit } from '../publishing/connect-to-vostrel-git';
import type { ManagedGitConnection } from '../publishing/managed-remote';
import { getRewrittenBranchMessage } from '../publishing/replaced-commit';
import type { BranchPullRequest, PullRequestService } from '../workspace/observation/pull-requests';
import type { PullRequestDraftServices } from './commit-for-pr';
import { createVostrelGitPr } from './create-managed-pr';
import { ManagedHostClient, type ManagedHostOptions } from './managed-host-client';
import { convertVostrelGitPr, findVostrelGitMergeObstacle } from './managed-pull-request';
import { runCodeReviewActionOnVostrelGitPr } from './managed-review-step';
import { mergeVostrelGitPr } from './merge-managed-pr';
import {
  parsePullRequestFiles,
  readPullRequestDetails,
  readPullRequestSummaries,
} from './pull-request-reads';

interface ManagedPullRequestsOptions extends ManagedHostOptions {
  writing: PullRequestDraftServices;
  /** Connects a checkout to its project's repository on Vostrel Git. Throws for projects that are stored elsewhere. */
  connect: (projectId: string, checkout: string) => Promise<ManagedGitConnection>;
}

/** Looks up the branch's pull request. Prefers an open one, and otherwise returns the newest closed or merged one. */
async function lookUp(
  host: ManagedHostClient,
  { branch: expected, baseBranch }: BranchPullRequest,
): Promise<PullRequestLookup> {
  const { repository, root } = host.checkout;
  // Rejects if the checkout is no longer on the branch that the caller asked about, so the answer
  // can't describe another branch.
  const branch = await readBranchAndAssertExpected(root, expected);
  // An empty base branch counts as `main`. A lookup for branch `main` without a base therefore
  // finds nothing and sends no request.
  const target = { repository, branch, base: baseBranch || 'main' };
  // Skips the request if the branch is the base branch, because it can't have a pull request into itself.
  const find = async (state: 'open' | 'closed') =>
    branch === target.base ? null : host.find(target, state);
  // The closed state is requested only after the open one returned null, so a branch with both an
  // old merged and a new open pull request yields the open one.
  const pr = (await find('open')) ?? (await find('closed'));
  // A missing pull request is still a success, with `pr` null and `observation` set to 'none'. The
  // owner is the part of the repository name before the slash, so `acme/site` gives `acme`.
  return {
    success: true,
    provider: 'vostrel',
    pr: pr && convertVostrelGitPr(pr, repository),
    observation: pr ? 'found' : 'none',
    existing: pr !== null,
    scope: { repository, headOwner: repository.split('/')[0] ?? '', branch },
  };
}

/**
 * Throws if the answer isn't a record with an `items` array. The service method of the same name
 * catches this and reports it as a loading error.
 */
async function readFiles(host: ManagedHostClient, number: number) {
  const answer = await host.ask({ action: 'files.list', number });
  if (!isRecord(answer) || !Array.isArray(answer.items)) {
    throw new Error('Vostrel Git returned an invalid list of files. Try again.');
  }
  // Both warnings can apply at once and are then joined with a space. Without any, the joined text
  // is empty, so the result has no `filesWarning` key at all.
  const warnings: string[] = [];
  if (answer.truncated === true) warnings.push('Only the first 1,000 changed files are shown.');
  if (hasText(answer.warning)) warnings.push(answer.warning);
  const filesWarning = warnings.join(' ');
  return { files: parsePullRequestFiles(answer.items), ...(filesWarning && { filesWarning }) };
}

/**
 * Tells the user how to combine the commits on the base branch if both this computer and the git host have new ones.
 */
async function explainDivergedBase(
  { root, remote }: ManagedCheckout,
  base: string,
): Promise<string> {
  // Reads the remote-tracking ref in the local repository, without contacting the host. The
  // message is thus based on the remote commit that was last fetched or pushed.
  const remoteCommit = await runGit(['rev-parse', `refs/remotes/${remote.name}/${base}`], root);
  // A rewritten branch gets its own message, which takes precedence over the advice to pull.
  const rewrite = await getRewrittenBranchMessage(root, base, remote.name, remoteCommit);
  if (rewrite) return rewrite;
  return `Your project folder and Vostrel Git both have new commits on ${base}. Run "git pull --no-rebase ${remote.name} ${base}" in the project folder, then try again.`;
}

const failure = (error: unknown) => createIpcFailure(getErrorMessage(error));

/**
 * Creates the pull request functions for checkouts whose code is stored on Vostrel Git, or will be stored there later.
 */
export function createVostrelGitPullRequestService(
  options: ManagedPullRequestsOptions,
): PullRequestService {
  // Throws for a checkout without a repository on Vostrel Git. Inside `create` and `merge` the
  // error becomes a failure result, but in the other methods that use this, the promise rejects.
  const openHost = async (checkout: string) => {
    const managed = await readVostrelGitCheckout(checkout);
    if (!managed) throw new Error('This project has no pull requests yet.');
    return new ManagedHostClient(managed, options);
  };

  // Kept in a constant because `review` passes this object's `create` on to the review step.
  const pullRequests: PullRequestService = {
    async lookUp(checkout, branch) {
      const managed = await readVostrelGitCheckout(checkout);
      if (managed) return lookUp(new ManagedHostClient(managed, options), branch);
      // Has no `scope`, unlike the answers for a stored project, because there is no repository to
      // name yet.
      return { success: true, provider: 'vostrel', pr: null, observation: 'none', existing: false };
    },

    async findMerged(checkout, { branch, baseBranch: base }) {
      const managed = await readVostrelGitCheckout(checkout);
      if (!managed) return null;
      const { repository } = managed;
      return new ManagedHostClient(managed, options).findMerged({ repository, branch, base });
    },

    async readMergeState(checkout, { number }) {
      const host = await openHost(checkout);
      const { repository } = host.checkout;
      const pr = await host.read(number);
      // A missing reason is what makes the pull request mergeable, so `canMerge` and `reason`
      // can't contradict each other.
      const reason = findVostrelGitMergeObstacle(pr, repository);
      return { success: true, canMerge: !reason, reason, pr: convertVostrelGitPr(pr, repository) };
    },

    async create(checkout, request) {
      const { baseBranch: base, projectId } = request;
      try {
        // Must come before `openHost`, which throws if the project isn't stored on Vostrel Git
        // yet. Without a project ID, the checkout must already be connected.
        if (projectId) {
          await connectToVostrelGit(checkout, await options.connect(projectId, checkout));
        }
        const host = await openHost(checkout);
        // `pushBaseBranch` returns a falsy value if the base branch has diverged. The user then
        // gets instructions, and no pull request is created.
        const hasDiverged = !(await pushBaseBranch(host.checkout, base));
        if (hasDiverged) return createIpcFailure(await explainDivergedBase(host.checkout, base));
        // The `await` is needed here. Without it, a rejection would skip the `catch` below and
        // reach the caller as an exception instead of a failure result.
        return await withProjectGitLock(checkout, () =>
          createVostrelGitPr(host, request, options.writing),
        );
      } catch (error) {
        console.warn(
          '[pull-requests] the pull request could not be created:',
          getErrorMessage(error),
        );
        return failure(error);
      }
    },

    async merge(checkout, { number, method, expectedHead }) {
      try {
        const host = await openHost(checkout);
        // This read only finds out the base branch. `mergeVostrelGitPr` reads the pull request
        // again under the lock and decides on that newer state.
        const { baseBranch } = convertVostrelGitPr(
          await host.read(number),
          host.checkout.repository,
        );
        // Pushes the base branch's local commits before the merge. Otherwise, the project folder couldn't be updated
        // afterwards. If the base branch has diverged from the remote, this push is skipped.
        if (baseBranch) await pushBaseBranch(host.checkout, baseBranch);
        return await withProjectGitLock(checkout, () =>
          mergeVostrelGitPr(host, { number, method, expectedHead }),
        );
      } catch (error) {
        return failure(error);
      }
    },

    // Passing `create` lets the review's 'open' action use the same connecting, base push and lock
    // as a pull request that the user creates.
    review: async (checkout, checkpoint) =>
      runCodeReviewActionOnVostrelGitPr(await openHost(checkout), checkpoint, pullRequests.create),

    async list(checkout, numbers) {
      const host = await openHost(checkout);
      return readPullRequestSummaries(numbers, (number) => host.read(number));
    },

    async readDetails(checkout, number) {
      const host = await openHost(checkout);
      return { success: true, pullRequest: await readPullRequestDetails(() => host.read(number)) };
    },

    async readFiles(checkout, number) {
      // Stays outside the `try`, so a checkout without a repository rejects instead of looking
      // like a failed download of the files.
      const host = await openHost(checkout);
      try {
        return { success: true, ...(await readFiles(host, number)) };
      } catch {
        // If the running operation was aborted, throws the abort reason. Otherwise, a cancelled
        // request would be reported as files that could not be loaded.
        repositoryApplicationSignal()?.throwIfAborted();
        return { success: true, files: [], filesError: 'Code changes could not be loaded.' };
      }
    },
  };
  return pullRequests;
}
