import { hasText } from '../../../../../../base/common/non-empty-text';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestInfo, PullRequestMetadata } from '../../../contract/pull-requests';
import type { GitActionViewRead } from './git-action-view';

/** Converts a number or numeric string to a positive integer. Returns null for any other value. */
export function validPrNumber(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isSafeInteger(number) && number > 0 ? number : null;
}

const firstText = (...values: unknown[]) => values.find(hasText);

/**
 * Returns the pull request in the form that is stored in a conversation's metadata, or null if required details are
 * missing.
 */
export function prInfoToPullRequestMetadata(
  pr: PullRequestInfo | null | undefined,
  git: ConversationGitMetadata | null | undefined,
): PullRequestMetadata | null {
  const number = validPrNumber(pr?.number);
  if (!pr || !number || !hasText(pr.url) || !hasText(pr.state)) return null;
  const branch = firstText(pr.headBranch, git?.branch);
  const base_branch = firstText(pr.baseBranch, git?.base_branch);
  return {
    number,
    url: pr.url,
    ...(pr.urlAliases?.length && { url_aliases: pr.urlAliases }),
    state: pr.state,
    ...(branch && { branch }),
    ...(base_branch && { base_branch }),
    ...(hasText(pr.headSha) && { head_sha: pr.headSha }),
    updated_at: new Date().toISOString(),
  };
}

type StoredPullRequest = PullRequestMetadata | null | undefined;

/** Restores the pull request from a conversation's metadata, for use while the git host is unavailable. */
export const getPullRequestInfoFromMetadata = (
  stored: StoredPullRequest,
): PullRequestInfo | null =>
  stored
    ? {
        number: stored.number,
        url: stored.url,
        state: stored.state,
        ...(stored.url_aliases && { urlAliases: stored.url_aliases }),
        headBranch: stored.branch,
        baseBranch: stored.base_branch,
        headSha: stored.head_sha,
      }
    : null;

/**
 * Returns whether two metadata objects describe the same state of a pull request, regardless of when they were stored.
 */
export function pullRequestMetadataEquals(
  first: StoredPullRequest,
  second: StoredPullRequest,
): boolean {
  if (!first || !second) return first === second;
  const keyOf = (pr: PullRequestMetadata) =>
    JSON.stringify([
      pr.number,
      pr.url,
      pr.state,
      pr.url_aliases ?? [],
      pr.branch || null,
      pr.base_branch || null,
      pr.head_sha || null,
    ]);
  return keyOf(first) === keyOf(second);
}

/**
 * Returns whether the stored pull request no longer belongs to the conversation, according to the state of its
 * checkout.
 */
export function shouldClearPersistedPullRequest(
  stored: StoredPullRequest,
  { snapshot, prLookup, stale, refreshInProgress }: GitActionViewRead,
): boolean {
  const isCertain =
    !stale && !refreshInProgress && !snapshot.isRefreshing && !snapshot.isDiscoveringPr;
  if (!stored || !isCertain) return false;
  const branch = snapshot.git?.branch;
  if (stored.branch && branch && stored.branch !== branch) return true;
  return prLookup?.success === true && prLookup.observation === 'none';
}

/** Returns whether this is the number of the pull request that is linked to the conversation. */
export const isConversationLinkedPullRequest = (
  conversation: ConversationRecord | null,
  number: number,
): boolean => conversation?.metadata?.pull_request?.number === number;
