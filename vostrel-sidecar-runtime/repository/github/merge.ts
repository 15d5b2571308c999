import type { FetchedPullRequest } from '../pull-request-records';
import type { MergedPullRequest } from '../repository-adapter';
import {
  type CiObservation,
  type MergeRefusalReason,
  RepositoryFailure,
  type RepositoryFailureDetail,
  unknownWrite,
} from '../repository-failure';
import { type ProviderRecord, record, sha, string } from '../response-validation';
import { writeAndConfirm } from '../write-and-confirm';
import type { CiSnapshot } from './checks';
import type { GitHubRepositoryHttp } from './http';
import { createMergeBlockedFailure } from './merge-block';
import type { MergePolicyEvidence } from './merge-policy';

interface GitHubMerge {
  http: GitHubRepositoryHttp;
  number: number;
  expectedHead: string;
  /** Which CI checks must have passed before the merge. Undefined if the user has set no such condition. */
  ciCondition?: 'required' | 'overall';
  read: () => Promise<FetchedPullRequest>;
  readPolicy: (base: string) => Promise<MergePolicyEvidence | null>;
  readCi: () => Promise<CiSnapshot>;
}

interface Found {
  raw: ProviderRecord;
  state: string;
  policy: MergePolicyEvidence | null;
}

const MERGEABLE_STATES: readonly unknown[] = ['clean', 'has_hooks', 'unstable', 'blocked'];

/** Returns the first reason that prevents a merge, or null if there is none. */
function findMergeBlock({ raw, state, policy }: Found): MergeRefusalReason | null {
  if (state !== 'open') return 'closed';
  if (raw.draft === true) return 'draft';
  if (raw.mergeable === false) return 'conflicts';
  // `policy` is null if the base branch's rules couldn't be read.
  if (!policy) return 'policy_unverifiable';
  if (policy.queueRequired) return 'merge_queue_required';
  if (!policy.bypassSafe) return 'bypass_unprovable';
  if (!policy.squashAllowed) return 'squash_not_allowed';
  // Refuses to merge if `auto_merge` is missing: a complete response always contains it, even if auto-merge is off.
  if (!('auto_merge' in raw)) return 'policy_unverifiable';
  if (raw.auto_merge) return 'auto_merge_enabled';
  if (raw.mergeable === null || raw.mergeable_state === 'unknown') return 'mergeability_pending';
  if (raw.mergeable_state === 'behind') return 'branch_behind';
  const isMergeable = raw.mergeable === true && MERGEABLE_STATES.includes(raw.mergeable_state);
  return isMergeable ? null : 'policy_unverifiable';
}

const headChanged = (observed_head: string, detail: RepositoryFailureDetail = {}) =>
  new RepositoryFailure('HEAD_CHANGED', 'The PR head changed before merge.', {
    observed_head,
    ...detail,
  });

/** Returns the reason why GitHub blocks the merge of a pull request that has no conflicts. */
function reasonOfBlock(
  { required }: Pick<CiSnapshot, 'required'>,
  policy: MergePolicyEvidence,
): MergeRefusalReason {
  if (required.missing.length > 0) return 'required_checks_missing';
  if (required.state === 'failed') return 'checks_failed';
  if (required.state === 'pending') return 'checks_pending';
  return policy.reviewRequired ? 'review_required' : 'policy_unverifiable';
}

const RESULT = `query RepositoryMergeResult($owner: String!, $name: String!, $number: Int!) {
  repository(owner: $owner, name: $name) {
    databaseId
    pullRequest(number: $number) {
      number merged headRefOid
      mergedBy { login }
      mergeCommit { oid parents(first: 2) { totalCount nodes { oid } } }
    }
  }
}`;

/**
 * Returns the ID of the merge commit. Throws an error unless GitHub's data confirms that the commit contains exactly
 * the requested merge.
 */
async function proveMerge(
  { http, number, expectedHead }: GitHubMerge,
  baseBefore: string,
  isActor: (user: unknown) => boolean,
): Promise<string> {
  const { fullName, repositoryId } = http.session;
  const [owner, name] = fullName.split('/');
  const { repository } = await http.graphql(RESULT, { owner, name, number });
  const { databaseId, pullRequest } = record(repository);
  const mergedPullRequest = record(pullRequest);
  const { oid, parents } = record(mergedPullRequest.mergeCommit);
  const { totalCount, nodes } = record(parents);
  const mergeCommit = sha(oid);
  const parentCommits = Array.isArray(nodes) ? nodes.map((node) => sha(record(node).oid)) : [];
  // Pull requests are squashed, so the merge commit has only one parent: the previous commit of the base branch.
  const isRequestedMerge =
    String(databaseId) === repositoryId &&
    mergedPullRequest.number === number &&
    mergedPullRequest.merged === true &&
    mergedPullRequest.headRefOid === expectedHead &&
    isActor(mergedPullRequest.mergedBy) &&
    mergeCommit !== expectedHead &&
    totalCount === 1 &&
    parentCommits.length === 1;
  if (!isRequestedMerge) throw unknownWrite();

  const [baseAtMerge] = parentCommits;
  if (baseAtMerge === baseBefore) return mergeCommit;
  // `baseAtMerge` is the last commit of the base branch before the merge. It may be newer than `baseBefore`, because
  // other pull requests may have been merged in the meantime. Checks that its history contains `baseBefore`.
  const path = `${http.repositoryPath}/compare/${baseBefore}...${baseAtMerge}`;
  const { status, merge_base_commit } = record(await http.json(path));
  const containsBase = status === 'ahead' && record(merge_base_commit).sha === baseBefore;
  if (!containsBase) throw unknownWrite();
  return mergeCommit;
}

/** Merges a pull request if its head is still `expectedHead` and nothing prevents the merge. */
export async function mergePullRequestOnGitHub(merge: GitHubMerge): Promise<MergedPullRequest> {
  const { http, number, expectedHead, ciCondition, read, readPolicy, readCi } = merge;
  const { raw, summary } = await read();
  if (summary.head_sha !== expectedHead) throw headChanged(summary.head_sha);
  const policy = await readPolicy(summary.base);
  const block = findMergeBlock({ raw, policy, state: summary.state });
  if (!policy || block) throw createMergeBlockedFailure(block ?? 'policy_unverifiable');

  const { checks: _, pr_number: __, ...ciResult } = await readCi();
  const ci: CiObservation = { availability: 'supported', ...ciResult };
  if (ciCondition && ciResult[ciCondition].state !== 'passed') {
    const message = 'The user-required CI condition is not satisfied.';
    const reason = 'ci_condition_unmet';
    throw new RepositoryFailure('MERGE_BLOCKED', message, { reason, ci });
  }
  if (raw.mergeable_state === 'blocked')
    throw createMergeBlockedFailure(reasonOfBlock(ciResult, policy));
  const actor = http.session.providerLogin.toLowerCase();
  if (!actor) throw createMergeBlockedFailure('policy_unverifiable');
  const isActor = (user: unknown) => string(record(user).login).toLowerCase() === actor;

  const mergedPullRequest = await writeAndConfirm({
    write: () => {
      const body = { sha: expectedHead, merge_method: 'squash' };
      return http.json(`${http.repositoryPath}/pulls/${number}/merge`, 'PUT', body);
    },
    readBack: read,
    isDone: (now) => now.summary.state === 'merged' && now.summary.head_sha === expectedHead,
    explainRefusal: (refusal, now) => {
      const outcome = 'not_started';
      if (now.summary.head_sha !== expectedHead) {
        return headChanged(now.summary.head_sha, { outcome });
      }
      if (refusal.code !== 'MERGE_BLOCKED' && refusal.code !== 'INVALID_ARGUMENT') return refusal;
      const message = 'The provider rejected the current merge.';
      const reason = 'provider_rejected';
      return new RepositoryFailure('MERGE_BLOCKED', message, { reason, outcome, ci });
    },
  });
  if (!isActor(mergedPullRequest.raw.merged_by)) throw unknownWrite();
  return {
    pr_number: number,
    head_sha: expectedHead,
    state: 'merged',
    merge_commit_sha: await proveMerge(merge, policy.baseSha, isActor),
    ci,
  };
}
