/*
 * Carries out the review actions that open a pull request, confirm a pushed correction, and read
 * or record findings. Opening is left to the `create` function that the caller passes in. The
 * other actions first require that the checked-out branch still has the given open pull request,
 * then compare up to four commits: the local one, the one on the remote, the host's head and the
 * reviewed one. Findings live in one marked comment, and the head is read again right before it is
 * written.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { readBranchAndAssertExpected } from '../custody/managed-checkout';
import { managedGit } from '../custody/pinned-remote';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { readRemoteHead } from '../publishing/remote-head';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import {
  assertValidReviewedCommit,
  type CheckpointResult,
  type CodeReviewAction,
  findCommentWithReviewMarker,
  formatReviewComment,
  type ReviewComment,
} from '../workspace/observation/review-step';
import type { ManagedHostClient } from './managed-host-client';
import { convertVostrelGitPr, isOpenPullRequestWithHead, matchesPr } from './managed-pull-request';

const HEAD_CHANGED = 'The PR head changed before findings were recorded.';

async function readComments(host: ManagedHostClient, number: number): Promise<ReviewComment[]> {
  const listed = await host.ask({ action: 'comments.list', number });
  if (!Array.isArray(listed)) throw new Error('Vostrel Git returned an invalid comment list.');
  // Entries without a text body are dropped, so later code can search and compare `body` directly.
  return listed.filter((comment) => isRecord(comment) && typeof comment.body === 'string');
}

/**
 * Creates or updates the comment with the review's findings. Also succeeds if the comment was written but the response
 * was lost.
 */
async function writeComment(
  host: ManagedHostClient,
  number: number,
  body: string,
  existingComment: ReviewComment | undefined,
): Promise<void> {
  const comment = { number, body, ...(existingComment && { comment_id: existingComment.id }) };
  try {
    await host.ask({ action: 'comments.upsert', ...comment });
  } catch (error) {
    // Reads the comments back to see whether the write arrived. A comment with exactly this body
    // counts as success, and otherwise the first error is thrown. If this read fails too, its own
    // error is thrown instead.
    const comments = await readComments(host, number);
    const wasWritten = comments.some((currentComment) => currentComment.body === body);
    if (!wasWritten) throw error;
  }
}

/** Creates or updates the pull request for a reviewed commit, which must already be pushed. */
async function createOrUpdatePr(
  { checkout }: ManagedHostClient,
  request: CodeReviewAction,
  create: PullRequestService['create'],
): Promise<CheckpointResult> {
  // `requireAlreadyPushed` makes unpushed work an error. Otherwise, creating the pull request
  // would commit and push changes that nobody has reviewed.
  const created = await create(checkout.root, { ...request, requireAlreadyPushed: true });
  if (!created.success || !created.pr) {
    throw new Error(created.success ? 'PR creation failed.' : created.error);
  }
  const { pr, existing = false, metadataUpdated = false } = created;
  const { number, url, urlAliases = [], headSha: sha = '' } = pr;
  const { repository } = checkout;
  return { number, url, urlAliases, sha, repository, reused: existing, metadataUpdated };
}

/** Runs one step of the cloud service's code review for a pull request on Vostrel Git. */
export async function runCodeReviewActionOnVostrelGitPr(
  host: ManagedHostClient,
  request: CodeReviewAction,
  createPullRequest: PullRequestService['create'],
): Promise<CheckpointResult> {
  const { action, baseBranch: base, number, previousSha, reviewedSha } = request;
  // Must come before the checks below, because there is no pull request number yet.
  if (action === 'open') return createOrUpdatePr(host, request, createPullRequest);

  const { repository, remote, root } = host.checkout;
  const branch = await readBranchAndAssertExpected(root, request.branch);
  if (!number) throw new Error('A valid PR number is required.');
  const pr = await host.read(number);
  const target = { repository, branch, base };
  const { headSha: head = '', ...info } = convertVostrelGitPr(pr, repository);
  // The pull request's own head is passed in, so this tests whether it is open. Which commit the
  // head must be depends on the action and is checked further down.
  if (!matchesPr(pr, target) || !isOpenPullRequestWithHead(pr, target, head)) {
    throw new Error('The open Vostrel Git PR no longer matches this branch.');
  }
  const remoteHead = await readRemoteHead((args) => managedGit(root, args), remote.url, branch);
  const { localHeadSha: local, hasChanges } = await readCheckoutStateForCommit(root);
  // The empty remote head is excluded explicitly, so a branch that isn't on the remote can't count
  // as pushed.
  const isPushed = !hasChanges && remoteHead !== '' && remoteHead === local;
  if (action === 'sync') {
    // Requires a new commit that the remote and the host both have. If A was reviewed and B is the
    // correction, B must be the local commit, the remote head and the pull request's head. If the
    // local commit is still A, nothing was corrected.
    if (!isPushed || head !== local || previousSha === local) {
      throw new Error('The remediation has not been pushed to this PR.');
    }
    const { url, urlAliases } = info;
    return { number, url, urlAliases, sha: local, repository };
  }

  const comments = await readComments(host, number);
  const existingComment = findCommentWithReviewMarker(comments);
  if (action === 'read_findings') {
    return { number, sha: head, findings: existingComment?.body ?? '' };
  }

  assertValidReviewedCommit(request);
  // With `previousSha`, local changes may still be unpushed, but the branch must exist on the
  // remote. An unknown action also ends here.
  if (action !== 'record_findings' || !remoteHead || (!previousSha && !isPushed)) {
    throw new Error('Commit and push all branch changes before recording findings.');
  }
  if (previousSha) {
    // After a correction, the host may report either the reviewed commit or the newer remote one.
    if (head !== reviewedSha && head !== remoteHead) {
      throw new Error('The earlier reviewed PR head could not be verified.');
    }
    // Git exits with an error status if the reviewed commit isn't part of the remote branch's
    // history, for example after a rewrite. The output itself isn't used.
    await managedGit(root, ['merge-base', '--is-ancestor', reviewedSha, remoteHead]);
  } else if (head !== remoteHead || head !== reviewedSha) {
    throw new Error(HEAD_CHANGED);
  }
  const recorded = { number, sha: local ?? '', recorded: true } as const;
  // Without findings, an existing comment must still be rewritten, or it would keep showing the
  // old ones.
  if (request.findings.length === 0 && !existingComment) return { ...recorded, skipped: true };

  const body = formatReviewComment(request, remoteHead);
  // Commits may have arrived during the requests and Git commands above, so the head is checked
  // again. If A was reviewed and B is on the remote, A and B are allowed with `previousSha`, and
  // only A without it.
  const currentPr = await host.read(number);
  const allowedHeads = previousSha ? [reviewedSha, remoteHead] : [reviewedSha];
  const isUnchanged = allowedHeads.some((commit) =>
    isOpenPullRequestWithHead(currentPr, target, commit),
  );
  if (!isUnchanged) throw new Error(HEAD_CHANGED);
  await writeComment(host, number, body, existingComment);
  return { ...recorded, updated: existingComment !== undefined };
}
