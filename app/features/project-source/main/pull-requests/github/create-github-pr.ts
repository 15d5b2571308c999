/*
 * Publishes a checkout's branch as a pull request: commits and pushes what is missing, then
 * creates a pull request or refreshes the text of the open one. First it reads both branch heads
 * and the listed pull requests, and it may start over with another base branch before anything is
 * committed. It then passes callbacks to `publishPrWithDraft`; `prepareWrite` checks GitHub again
 * and returns the function that does the write. With `requireAlreadyPushed`, committing and
 * pushing are left out, and unpushed work is an error. If the branch has only closed or merged
 * pull requests, the user must confirm unless `allowCreateAfterClosed` is set.
 */
import { RepositoryFailure } from 'vostrel-sidecar-runtime/repository/repository-failure';
import { isSameRepositoryName } from '../../../../../../base/common/repository-name';
import {
  assertNoGitOperationInProgress,
  isChatWorktree,
  runGit,
} from '../../../../../../base/node/git';
import type { GitPublishState } from '../../../contract/publish-state';
import { pushToGitHub } from '../../github-sync/sync-github-repository';
import { tryMergeMainBranch } from '../../merged-work/continue-after-merge';
import { TRUNKS } from '../../publishing/github-publish-state';
import { COMMIT_FIRST, publishPrWithDraft } from '../../publishing/publish-pr';
import { readCheckoutStateForCommit } from '../../publishing/publish-state';
import { generatedPrTextUpdate, type PullRequestText } from '../../publishing/pull-request-text';
import { createBranchPushErrorHandler } from '../../publishing/push-failure';
import { readRemoteHead, readRemoteHeads } from '../../publishing/remote-head';
import { getRemoteCommitIfSafeToOverwrite } from '../../publishing/replaced-commit';
import { readBranchSummary } from '../../workspace/actions/branch-summary';
import {
  fetchOtherDefaultBranch,
  findReplacementForDeletedBranch,
} from '../../workspace/default-branch';
import type {
  CreatedPullRequest,
  PullRequestToCreate,
} from '../../workspace/observation/pull-requests';
import {
  commitForPr,
  type PullRequestDraftServices,
  readCheckoutStateForPr,
} from '../commit-for-pr';
import { createNoChangesError, draftPrText } from '../pull-request-drafts';
import { toReadableGitHubError } from './github-failure';
import type { GitHubHost } from './github-host';
import {
  convertGitHubPullRequest,
  findMergedPullRequest,
  type GitHubPullRequest,
  withRepositoryNameFromCheckout,
} from './github-pull-request';

/**
 * Turns a denied edit into `false`, so that the pull request can still be returned with its old
 * text. Other errors are thrown again.
 */
function returnFalseIfDenied(error: unknown): false {
  if (error instanceof RepositoryFailure && error.code === 'ACCESS_DENIED') return false;
  throw error;
}

const isOpen = ({ state }: GitHubPullRequest) => state === 'OPEN';

/** Creates a pull request for the checkout's branch on GitHub, or updates the open one. */
export async function createGitHubPr(
  host: GitHubHost,
  request: PullRequestToCreate,
  draftServices: PullRequestDraftServices,
): Promise<CreatedPullRequest> {
  const { repository, root } = host;
  const { baseBranch: base, branch, requireAlreadyPushed } = request;
  // Comes first because both names are used in git commands and refspecs below.
  await assertBranches(root, branch, base);
  await assertNoGitOperationInProgress(
    root,
    "Can't create this PR until file conflicts are resolved.",
  );
  const env = await host.gitEnvironment();
  const git = (args: readonly string[]) => runGit(args, root, { env });

  /** Returns the branch's open pull request. If there are several, prefers the one with the requested base. */
  const findOpen = (listed: GitHubPullRequest[]): GitHubPullRequest | undefined => {
    const openPrs = listed.filter(isOpen);
    return openPrs.find(({ baseBranch }) => baseBranch === base) ?? openPrs[0];
  };

  // Returns the error instead of throwing it, because the callers decide whether the missing base
  // is really the reason for the failure.
  const lacksBase = () =>
    new Error(
      `The base branch ${base} is not on GitHub. To push it, run git push origin ${base}. Or create the pull request on GitHub, and choose another base branch there.`,
    );
  /**
   * Returns the branch that the pull request goes to if GitHub lacks its base branch. For a chat, this is always the
   * default branch, because the user has already agreed to push their own commits.
   */
  const findOtherBase = async (): Promise<string | null> => {
    if (isChatWorktree(root)) return fetchOtherDefaultBranch(git, base);
    return (await findReplacementForDeletedBranch(root, git, base))?.branch ?? null;
  };
  /**
   * Returns whether the first push will also create the base branch. This is the case if the repository on GitHub is
   * still empty, and the base branch is the project's main branch.
   */
  const comesWithFirstPush = async () => {
    // The name is checked first, which saves the request to the remote for other base branches.
    if (!TRUNKS.includes(base)) return false;
    const remoteBranches = await git(['ls-remote', '--heads', 'origin']);
    // `ls-remote` succeeds with empty output if the repository has no branches.
    return !remoteBranches;
  };

  // Uses `baseCommit`, which is declared further down, so it can be called only after the remote
  // heads were read. A pull request without a repository name counts as belonging to this one.
  const assertReusable = (pr: GitHubPullRequest): GitHubPullRequest => {
    if (!isSameRepositoryName(pr.repository ?? repository, repository)) {
      throw new Error(
        'The existing PR head repository does not match this project. Refresh Git state before continuing.',
      );
    }
    // GitHub moves a pull request to another base if its base branch is deleted, so accept a different base then.
    if (pr.baseBranch === base || !baseCommit) return pr;
    throw new Error(
      `The existing PR targets a different base branch. Choose the matching base before refreshing it. PR #${pr.number} merges into ${pr.baseBranch}. To merge into ${base} instead, change the PR’s base branch on GitHub. To keep ${pr.baseBranch}, ask the agent to push ${branch}.`,
    );
  };

  const state = await readCheckoutStateForPr(root, request);
  assertBound(state, branch);
  // Starts the request without waiting, so that it runs at the same time as the one for the remote
  // heads. With `requireAlreadyPushed` the list stays empty, so the switch to a linked pull
  // request's base and the handling of merged work below don't apply.
  const listing = requireAlreadyPushed ? Promise.resolve([]) : host.list(branch);
  // A branch that is missing on the remote gives an empty string. `!baseCommit` therefore means
  // below that GitHub doesn't have the base.
  const [[branchCommit = '', baseCommit = ''], listed] = await Promise.all([
    readRemoteHeads(git, 'origin', [branch, base]),
    listing,
  ]).catch(async (error) => {
    // Await `listing` first: if both requests failed, its error is the clearer one to throw.
    await listing;
    throw toReadableGitHubError(error);
  });
  const linkedPr = listed.find((pr) => isOpen(pr) && pr.number === request.linkedPr);
  const hasPrIntoBase = listed.some((pr) => isOpen(pr) && pr.baseBranch === base);
  // If the linked pull request goes to another base and no open one goes to the requested base,
  // the linked one wins. Example: `main` is requested, but the linked one merges into `next`, so
  // everything starts over with `next`. The new call finds an open pull request into its base and
  // doesn't switch again here.
  if (linkedPr?.baseBranch && !hasPrIntoBase) {
    const { baseBranch } = linkedPr;
    // Fetches the pull request's base branch, which this checkout may not have yet.
    const refspec = `+refs/heads/${baseBranch}:refs/remotes/origin/${baseBranch}`;
    // A failed fetch is ignored here, and the new call goes on with what the checkout already has.
    await git(['fetch', '--quiet', '--no-tags', 'origin', refspec]).catch(() => {});
    return createGitHubPr(host, { ...request, baseBranch }, draftServices);
  }
  const otherBase = baseCommit ? null : await findOtherBase();
  // Starts over completely, so that the new base goes through the same checks, including the one
  // that it differs from the branch.
  if (otherBase) return createGitHubPr(host, { ...request, baseBranch: otherBase }, draftServices);
  const merged = findMergedPullRequest(listed, base);
  let pushedCommit = branchCommit;
  if (requireAlreadyPushed) {
    // Uncommitted changes also count as unpushed, because the pull request would lack them.
    const isPushed = pushedCommit === state.localHeadSha && !state.hasChanges;
    if (!isPushed) throw new Error(COMMIT_FIRST);
  } else {
    const openPr = findOpen(listed);
    // Fails before anything is committed if the open pull request can't be updated.
    if (openPr) assertReusable(openPr);
    else if (!baseCommit && !(await comesWithFirstPush())) throw lacksBase();
    // From here on the checkout changes. The checks that can refuse the request because of its
    // base or an unsuitable open pull request must come before this line.
    await commitForPr(root, state, request, draftServices);
    if (merged) {
      const head = await runGit(['rev-parse', 'HEAD'], root);
      // Compares after the commit, so that changes which were uncommitted until now count as new.
      // If HEAD is still the head of the merged pull request, there is nothing to propose, unless
      // another pull request is open.
      const hasNewCommits = head !== merged.headSha;
      if (!hasNewCommits && !openPr) throw createNoChangesError(request);
      const remote = { name: 'origin', url: host.url };
      const mergedWork = { merged, remote, trunk: base, mainCommit: baseCommit };
      await tryMergeMainBranch(root, mergedWork, draftServices.resolveIdentity);
    }
    // Must be read after the commit and the merge of the main branch, because both can move HEAD.
    const expectedSha = await runGit(['rev-parse', 'HEAD'], root);
    // `pushedCommit` still is the remote head from before the push here. The check for a safe
    // overwrite needs this old value, so it must not be updated earlier.
    const target = {
      repositoryFullName: repository,
      remoteUrl: host.url,
      remoteName: 'origin',
      branch,
      localBranch: branch,
      expectedSha,
      replaceableRemoteCommit: await getRemoteCommitIfSafeToOverwrite(root, branch, pushedCommit),
    };
    // If the remote already has this commit, for example because an earlier attempt failed only
    // after its push, there is nothing to push.
    if (expectedSha !== pushedCommit) {
      const pushOptions = {
        ...host.options,
        hasTrunk: baseCommit !== '',
        isRemoteCommitCheckedByCaller: true,
      };
      await pushToGitHub(root, target, pushOptions).catch(createBranchPushErrorHandler(branch));
    }
    // Both ways end with the same meaning: `pushedCommit` is the commit on GitHub that the pull
    // request is for.
    pushedCommit = expectedSha;
  }

  const readChanges = () =>
    readBranchSummary(root, base, draftServices.getAllowedProjectRoots(), merged?.headSha);
  // Asks GitHub again when it is called, so the draft starts from the current text, including
  // edits made there in the meantime.
  const readOpen = async (): Promise<PullRequestText | null> => {
    const openPr = findOpen(await host.list(branch));
    return openPr ? { title: openPr.title ?? '', body: openPr.body } : null;
  };
  // Looks for the pull request by its number in a new list, because it may have been closed or
  // moved to another base since `prepareWrite` saw it.
  const refresh = async (number: number, text: PullRequestText): Promise<CreatedPullRequest> => {
    const currentPrs = await host.list(branch);
    const openPr = currentPrs.find((pr) => pr.number === number && isOpen(pr));
    if (!openPr) {
      throw new Error('The existing PR changed before its description could be refreshed.');
    }
    const { title = '', body } = assertReusable(openPr);
    // Contains only the fields to change. If it is empty, no edit is sent, and `metadataUpdated`
    // stays false.
    const change = generatedPrTextUpdate({ title, body }, text);
    const metadataUpdated =
      Object.keys(change).length > 0 &&
      (await host.edit(number, change).then(() => true, returnFalseIfDenied));
    // Spreading `false` adds nothing, so after a denied edit the result shows the text that is
    // really on GitHub.
    const pr = convertGitHubPullRequest({ ...openPr, ...(metadataUpdated && change) }, repository);
    return { success: true, pr, existing: true, metadataUpdated };
  };

  /** Returns the pull request if it was created although the response was lost. Throws the error otherwise. */
  const findCreated = async (error: unknown): Promise<GitHubPullRequest> => {
    // If listing fails too, the list counts as empty, so that the original error is reported and
    // not the one from this search.
    const createdPr = findOpen(await host.list(branch).catch(() => []));
    if (createdPr) return assertReusable(createdPr);
    // If this check itself fails, the base doesn't count as missing, and the original error is
    // thrown.
    const isBaseMissing = await readRemoteHead(git, 'origin', base).then(
      (commit) => !commit,
      () => false,
    );
    throw isBaseMissing ? lacksBase() : error;
  };

  return publishPrWithDraft<CreatedPullRequest>({
    branch,
    git,
    pushedCommit,
    readCheckout: () => readCheckoutStateForCommit(root),
    allowsUncommittedChanges: request.keepsChangesUncommitted,
    draft: () =>
      draftPrText(request, readChanges, readOpen, draftServices.generatePullRequestDraft),
    // Only reads and decides. The returned function does the write, so a problem found here stops
    // the process before the pull request is changed.
    async prepareWrite(text, headSha) {
      const { branch_diff_summary, changed_files, commits } = await readChanges();
      // All three must be empty. A branch may have commits without a difference in content, and
      // that is still enough to go on.
      if (!branch_diff_summary && changed_files.length === 0 && commits.length === 0) {
        throw createNoChangesError(request);
      }
      // The first list may be outdated by now, because committing, pushing and drafting take time.
      // Someone may have opened a pull request meanwhile, which must then be refreshed.
      const listed = await host.list(branch);
      const openPr = findOpen(listed);
      if (openPr) {
        assertReusable(openPr);
        return () => refresh(openPr.number, text);
      }
      // No pull request is open at this point, so this one is closed or merged. Taking the first
      // entry relies on the order in which `host.list` returns them.
      const [latestPr] = listed;
      if (latestPr && !request.allowCreateAfterClosed) {
        // Returns a question for the user as a normal result and writes nothing to GitHub.
        return async () => ({
          success: false,
          priorPr: convertGitHubPullRequest(latestPr, repository),
          needsClosedPrConfirmation: true,
          error: `A previous ${latestPr.state.toLowerCase()} PR exists for this branch. Confirm to create a new PR.`,
        });
      }
      return async () => {
        const draft = request.draft === true;
        // `findCreated` is the second argument of `then`, so it handles only a failure of
        // `host.create`. If the address can't be read, the error from `numberIn` goes straight to
        // the caller.
        const newPr = await host.create(branch, base, text, draft).then((url) => {
          const pr: GitHubPullRequest = {
            number: numberIn(url),
            url,
            state: 'OPEN',
            title: text.title,
            body: text.body,
            draft,
            baseBranch: base,
            headBranch: branch,
            headSha,
            headSync: 'unknown',
          };
          return withRepositoryNameFromCheckout(pr, repository);
        }, findCreated);
        return { success: true, pr: convertGitHubPullRequest(newPr, repository), existing: false };
      };
    },
  });
}

function numberIn(url: string): number {
  // An address that ends in `/pull/12` gives 12. One with something after the number, such as
  // `/pull/12/files`, doesn't match and throws.
  const number = /\/pull\/(\d+)$/.exec(url)?.[1];
  if (!number) throw new Error('PR was created but could not be read from gh.');
  return Number(number);
}

async function assertBranches(root: string, branch: string, base: string): Promise<void> {
  const assertValid = async (label: string, name: string) => {
    if (!name.trim()) throw new Error(`${label} is required.`);
    // Git exits with an error for names that can't be a branch, such as `a..b`, which ends the
    // whole operation.
    await runGit(['check-ref-format', '--branch', name], root);
  };
  await assertValid('PR base branch', base);
  await assertValid('PR head branch', branch);
  if (branch === base) throw new Error('Create a feature branch before opening a PR.');
}

function assertBound({ branch: current }: GitPublishState, branch: string): void {
  if (current === branch) return;
  // Git gives `HEAD` instead of a branch name if a commit is checked out directly. This case gets
  // its own message, because there is no other branch to name.
  if (!current || current === 'HEAD') {
    throw new Error('Check out a local branch before creating a PR.');
  }
  throw new Error(
    `This chat is bound to ${branch}, but the repo is currently on ${current}. Rebind the chat or switch back before creating a PR.`,
  );
}
