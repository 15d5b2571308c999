import { hasText } from '../../../../../../base/common/non-empty-text';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestInfo, PullRequestMetadata } from '../../../contract/pull-requests';
import type { GitActionViewRead } from './git-action-view';

/** A whole number from 1 on, also when it is written as text. */
export function validPrNumber(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isSafeInteger(number) && number > 0 ? number : null;
}

const firstText = (...values: unknown[]) => values.find(hasText);

/** What a conversation keeps of its pull request; null when too little is known of it. */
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

type Stored = PullRequestMetadata | null | undefined;

/** What a conversation has kept, for as long as its host can't be asked. */
export const prInfoFromPullRequestMetadata = (stored: Stored): PullRequestInfo | null =>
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

export function pullRequestMetadataEquals(one: Stored, other: Stored): boolean {
  if (!one || !other) return one === other;
  const factsOf = (pr: PullRequestMetadata) =>
    JSON.stringify([
      pr.number,
      pr.url,
      pr.state,
      pr.url_aliases ?? [],
      pr.branch || null,
      pr.base_branch || null,
      pr.head_sha || null,
    ]);
  return factsOf(one) === factsOf(other);
}

/** Whether what was seen proves that the stored pull request is no longer the conversation's. */
export function shouldClearPersistedPullRequest(
  stored: Stored,
  { snapshot, prLookup, stale, refreshInProgress }: GitActionViewRead,
): boolean {
  const isCertain =
    !stale && !refreshInProgress && !snapshot.isRefreshing && !snapshot.isDiscoveringPr;
  if (!stored || !isCertain) return false;
  const branch = snapshot.git?.branch;
  if (stored.branch && branch && stored.branch !== branch) return true;
  return prLookup?.success === true && prLookup.observation === 'none';
}

/** Whether the number is that of the pull request that the conversation works on. */
export const isConversationLinkedPullRequest = (
  conversation: ConversationRecord | null,
  number: number,
): boolean => conversation?.metadata?.pull_request?.number === number;
