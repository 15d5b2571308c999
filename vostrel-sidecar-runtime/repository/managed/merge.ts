/*
 * Squash-merges a pull request and reports success only when the host's own record matches what
 * was expected. The pull request is read and checked first, then the merge policy, which also
 * yields the base commit and the user to expect. After the merge is sent, the pull request is read
 * again to confirm its state, and the merge record is compared with the values saved earlier.
 * Failures before the merge name their reason; a failure while checking the record is reported as
 * an unknown outcome, because the merge may have happened.
 */
import type { FetchedPullRequest } from '../pull-request-records';
import type { MergedPullRequest } from '../repository-adapter';
import {
  type CiObservation,
  type MergeRefusalReason,
  RepositoryFailure,
  unknownWrite,
} from '../repository-failure';
import { type ProviderRecord, record, sha, string } from '../response-validation';
import { writeAndConfirm } from '../write-and-confirm';
import type { ManagedRepositorySession } from './actions';

interface VostrelGitMerge {
  session: ManagedRepositorySession;
  number: number;
  expectedHead: string;
  /** Which CI checks must have passed before the merge. Undefined if the user has set no such condition. */
  ciCondition?: 'required' | 'overall';
  /**
   * Must fetch anew on each call: it supplies the state before the merge and again the state that
   * confirms it.
   */
  readPullRequest: () => Promise<FetchedPullRequest>;
}

const blocked = (message: string, reason: MergeRefusalReason, ci?: CiObservation) =>
  new RepositoryFailure('MERGE_BLOCKED', message, { reason, ...(ci && { ci }) });

/**
 * `refused` is set when the host has turned the merge down, and adds that nothing was started.
 * Checks made before the merge is sent leave the outcome out.
 */
const headChanged = (observed_head: string, refused = false) =>
  new RepositoryFailure('HEAD_CHANGED', 'The managed PR head changed.', {
    observed_head,
    ...(refused && { outcome: 'not_started' }),
  });

/**
 * Must be collected before the merge, because merging moves the base branch on.
 */
interface MergePolicy {
  baseBefore: string;
  actor: string;
}

/**
 * Throws an error if the pull request can't be merged. Returns the data that is needed to verify the merge afterwards.
 */
function checkPolicy(
  policy: ProviderRecord,
  { raw, summary }: FetchedPullRequest,
  expectedHead: string,
): MergePolicy {
  // Just an explicit `false` means conflicts. Any other value except `true`, such as null, falls
  // through to the next check and is reported as an unverifiable policy.
  if (raw.mergeable === false) {
    const message = 'The PR conflicts with its base branch. Merge the base branch into it first.';
    throw blocked(message, 'conflicts');
  }
  // Comparing with `true` makes a missing or malformed field block the merge.
  const canSquash = policy.policy_verified === true && policy.squash_allowed === true;
  const canMerge = policy.can_merge === true && raw.mergeable === true;
  if (!canSquash || !canMerge) {
    const message = 'Managed merge policy is unverified or blocks squash.';
    throw blocked(message, 'policy_unverifiable');
  }
  const head = sha(policy.head_sha);
  // The head was already compared once, but the policy comes from a later call, so a push in
  // between shows up here.
  if (head !== expectedHead) throw headChanged(head);
  if (policy.base !== summary.base) {
    throw new RepositoryFailure('REMOTE_MISMATCH', 'The managed PR base changed.');
  }
  const actor = policy.expected_actor;
  if (typeof actor !== 'string' || !actor) {
    throw blocked('The managed merge actor is unverified.', 'policy_unverifiable');
  }
  return { baseBefore: sha(policy.base_sha), actor };
}

/**
 * Returns whether the service's record confirms that this user has merged the expected commit. Pull requests are
 * squashed, so the merge commit has only one parent: the previous commit of the base branch.
 */
function isExpectedMerge(
  mergeRecord: ProviderRecord,
  { raw }: FetchedPullRequest,
  { baseBefore, actor }: MergePolicy,
  expectedHead: string,
): boolean {
  // If the base was at commit A when the policy was read and another commit B landed before the
  // merge, `parents` is `[B]` and the result is false. An ordinary merge commit with two parents
  // fails as well.
  const { head_sha, merge_commit_sha, merged_by, expected_actor, parents } = mergeRecord;
  return (
    head_sha === expectedHead &&
    merge_commit_sha === raw.merge_commit_sha &&
    merged_by === actor &&
    expected_actor === actor &&
    Array.isArray(parents) &&
    parents.length === 1 &&
    parents[0] === baseBefore
  );
}

/** Merges a pull request on Vostrel Git if its head is still `expectedHead`. */
export async function mergePullRequestOnVostrelGit({
  session,
  number,
  expectedHead,
  ciCondition,
  readPullRequest,
}: VostrelGitMerge): Promise<MergedPullRequest> {
  const pullRequest = await readPullRequest();
  const { state, head_sha } = pullRequest.summary;
  const ci: CiObservation = {
    availability: 'unsupported',
    reason: 'ci_not_supported',
    head_sha: expectedHead,
  };
  // Either kind of condition is refused, since CI results aren't supported here. Without one the
  // merge goes on, and the same `ci` value in the result tells the caller that no checks were
  // consulted.
  if (ciCondition) {
    const message = 'Managed CI cannot satisfy the user-required condition.';
    throw blocked(message, 'ci_condition_unmet', ci);
  }
  if (head_sha !== expectedHead) throw headChanged(head_sha);
  // An already merged pull request is refused here too, with the reason `closed`.
  if (state !== 'open') throw blocked('The PR is closed.', 'closed');
  const policyResponse = await session.call({ action: 'merge.policy', number });
  const policy = checkPolicy(record(policyResponse), pullRequest, expectedHead);

  const mergedPullRequest = await writeAndConfirm({
    write: () =>
      session.call({ action: 'merge', number, method: 'squash', expected_head: expectedHead }),
    readBack: readPullRequest,
    // The state alone isn't enough: a pull request merged at another head would not be the commit
    // that the caller approved.
    isDone: ({ summary }) => summary.state === 'merged' && summary.head_sha === expectedHead,
    // A refusal is passed on as it is while the head still matches. If the head has moved, that
    // explains the refusal better, so `HEAD_CHANGED` with the new head replaces it.
    explainRefusal: (refusal, { summary }) =>
      summary.head_sha === expectedHead ? refusal : headChanged(summary.head_sha, true),
  });
  // Everything in this block runs after the merge was confirmed. A failed call, a malformed field
  // or a mismatch must therefore not look like a merge that never began, so all of them become the
  // same unknown-write failure.
  try {
    const mergeRecord = record(await session.call({ action: 'merge.result', number }));
    if (!isExpectedMerge(mergeRecord, mergedPullRequest, policy, expectedHead))
      throw unknownWrite();
    return {
      pr_number: number,
      head_sha: expectedHead,
      state: 'merged',
      merge_commit_sha: sha(string(mergeRecord.merge_commit_sha)),
      ci,
    };
  } catch {
    throw unknownWrite();
  }
}
