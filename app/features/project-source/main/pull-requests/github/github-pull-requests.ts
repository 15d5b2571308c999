/*
 * Serves pull request operations for a checkout on GitHub by opening a `GitHubHost` for it and
 * converting what the host returns into the app's own types. Looking up, reading the merge state,
 * creating and merging turn an error into a failure result with its real message, while the list,
 * details and files readers go through `orGeneralError`, which gives a fixed one. `findMerged`
 * lets errors through to its caller. Creating and merging hold the project's Git lock from before
 * the host is opened until the work has settled.
 */
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { withProjectGitLock } from '../../../../../../base/node/git';
import { createIpcFailure } from '../../../../../shared/ipc-failure';
import type { PullRequestInfo, PullRequestLookup } from '../../../contract/pull-requests';
import { repositoryApplicationSignal } from '../../custody/repository-application';
import type { PullRequestService } from '../../workspace/observation/pull-requests';
import type { PullRequestDraftServices } from '../commit-for-pr';
import { runGitHubReviewAction } from '../github-review-step';
import {
  parsePullRequestFiles,
  readPullRequestDetails,
  readPullRequestSummaries,
} from '../pull-request-reads';
import { createGitHubPr } from './create-github-pr';
import { GitHubHost, type GitHubHostOptions } from './github-host';
import { convertGitHubPullRequest, findMergedPullRequest } from './github-pull-request';
import { findMergeObstacle, mergeGitHubPr } from './merge-github-pr';

interface GitHubPullRequestsOptions extends GitHubHostOptions {
  writing: PullRequestDraftServices;
}

const failure = (error: unknown) => createIpcFailure(getErrorMessage(error));

/**
 * Open pull requests take precedence over the rest. A merged one followed by an open one gives
 * `found` with the open one, two open ones give `multiple`, and an empty list gives `none` without
 * `existing`.
 */
function lookupOf(prs: PullRequestInfo[], scope: PullRequestLookup['scope']): PullRequestLookup {
  const common = { success: true, provider: 'github' as const, scope };
  const open = prs.filter(({ state }) => state === 'OPEN');
  // Narrows `prs` to the open ones and sets no `pr`, since nothing here decides between them.
  if (open.length > 1) return { ...common, prs: open, observation: 'multiple', existing: true };
  // Without an open pull request, the first one listed is used, so the order from `host.list`
  // matters.
  const pr = open[0] ?? prs[0];
  if (!pr) return { ...common, prs, observation: 'none' };
  return { ...common, pr, prs, observation: 'found', existing: true };
}

/** Creates the functions for pull requests of checkouts whose code is on GitHub. */
export function createGitHubPullRequestService(
  options: GitHubPullRequestsOptions,
): PullRequestService {
  const open = (checkout: string, repository?: string) =>
    GitHubHost.open(checkout, options, repository);

  /**
   * Returns the result of `read`, or a failure with the given message. Only logs the actual error, which wouldn't help
   * the user.
   */
  const orGeneralError = async <Answer>(error: string, read: () => Promise<Answer>) => {
    try {
      return { success: true as const, ...(await read()) };
    } catch (cause) {
      // Rethrows a cancellation, so that it isn't reported as a failure to load.
      repositoryApplicationSignal()?.throwIfAborted();
      console.warn('[github-pr]', getErrorMessage(cause));
      return createIpcFailure(error);
    }
  };

  const pullRequests: PullRequestService = {
    async lookUp(checkout, { branch }) {
      try {
        const host = await open(checkout);
        const { repository } = host;
        const listed = await host.list(branch);
        // For "octo/app" the head owner is "octo".
        const scope = { repository, headOwner: repository.split('/')[0] ?? '', branch };
        return lookupOf(
          listed.map((pr) => convertGitHubPullRequest(pr, repository)),
          scope,
        );
      } catch (error) {
        return failure(error);
      }
    },

    async findMerged(checkout, { branch, baseBranch }) {
      // Has no catch, so null means that no matching merged pull request was found, not that
      // reading failed.
      const host = await open(checkout);
      const mergedPr = findMergedPullRequest(await host.list(branch), baseBranch);
      return mergedPr ? convertGitHubPullRequest(mergedPr, host.repository) : null;
    },

    async readMergeState(checkout, { number, seen }) {
      try {
        const host = await open(checkout);
        // A pull request that the caller has already seen saves this request. The host is opened
        // anyway, because its repository is needed for the check below.
        const currentPr = seen ? null : await host.view(number);
        const pr = currentPr ? convertGitHubPullRequest(currentPr, host.repository) : seen;
        if (!pr) return createIpcFailure('Could not read PR merge state from gh.');
        const reason = findMergeObstacle(pr, host.repository);
        // An obstacle is still a successful read, with `canMerge` false and the reason. `canMerge`
        // doesn't take the pull request's state into account.
        return { success: true, canMerge: !reason, reason, pr };
      } catch (error) {
        return failure(error);
      }
    },

    async create(checkout, request) {
      try {
        // The `await` is needed for a rejection to reach the catch below instead of the caller.
        return await withProjectGitLock(checkout, async () =>
          createGitHubPr(await open(checkout), request, options.writing),
        );
      } catch (error) {
        console.warn('[github-pr] the pull request could not be created:', getErrorMessage(error));
        return failure(error);
      }
    },

    async merge(checkout, request) {
      // Refuses before taking the lock or opening a host.
      if (request.managedForgeOnly)
        return createIpcFailure('The managed Forge PR merge is unavailable.');
      try {
        // Opens the host for the authorized repository if the request names one. Obstacles and
        // unseen commits are thrown by `mergeGitHubPr` and become failures below.
        return await withProjectGitLock(checkout, async () =>
          mergeGitHubPr(await open(checkout, request.authorizedRepository), request),
        );
      } catch (error) {
        return failure(error);
      }
    },

    review: (checkout, checkpoint) =>
      runGitHubReviewAction(checkout, checkpoint, {
        commands: options.commands,
        create: pullRequests.create,
      }),

    list: (checkout, numbers) =>
      orGeneralError('Could not load pull requests from GitHub.', async () =>
        readPullRequestSummaries(numbers, (await open(checkout)).readSummary),
      ),

    readDetails: (checkout, number) =>
      orGeneralError('Could not load this pull request from GitHub.', async () => {
        const host = await open(checkout);
        return { pullRequest: await readPullRequestDetails(() => host.readDetails(number)) };
      }),

    readFiles: (checkout, number) =>
      orGeneralError('Code changes could not be loaded.', async () => {
        const host = await open(checkout);
        // A failed file listing still gives a successful answer, with no files and a `filesError`.
        // If opening the host fails, the whole result is a failure instead.
        const fileList = await host.files(number).catch(() => null);
        if (!fileList) return { files: [], filesError: 'Code changes could not be loaded.' };
        const { items, filesWarning } = fileList;
        return { files: parsePullRequestFiles(items), ...(filesWarning && { filesWarning }) };
      }),
  };
  return pullRequests;
}
