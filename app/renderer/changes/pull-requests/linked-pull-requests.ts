import { containsMatch, createSearchPattern } from '../../../../base/common/search-pattern';
import type { ConversationWorktrees } from '../../../features/project-source/contract/conversation-record';
import type {
  PullRequestMetadata,
  RepositoryPullRequestSummary,
} from '../../../features/project-source/contract/pull-requests';
import { matchConversationPullRequest } from '../../pull-requests/pull-request-url';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/** A pull request of a chat. Combines the data that is stored with the chat and the data from the git host. */
export interface LinkedPullRequest extends Omit<RepositoryPullRequestSummary, 'urlAliases'> {
  /**
   * Whether the pull request's title is still being loaded from the git host. Until it is loaded, `title` contains a
   * substitute, such as the chat's title.
   */
  isTitleAwaited: boolean;
  /**
   * The URL of the pull request that is stored with the chat. If the git host has returned a newer URL, `url` contains
   * the newer one.
   */
  linkedUrl: string;
  urlAliases?: string[];
  /** The worktree of the chat from which the pull request was created. */
  worktreeId: string | null;
  /** Whether the pull request was created from the chat's current checkout. */
  isOwn: boolean;
  branch: string | null;
  /** Whether the host has confirmed that the pull request exists. */
  isConfirmed: boolean;
}

export const linkedPullRequestKey = ({ worktreeId, linkedUrl }: LinkedPullRequest): string =>
  worktreeId ? `worktree:${worktreeId}:${linkedUrl}` : `pull-request:${linkedUrl}`;

export type PullRequestState = 'Open' | 'Merged' | 'Closed';

export function parsePullRequestState(text: string): PullRequestState {
  const knownState = text.toLowerCase();
  if (knownState === 'merged') return 'Merged';
  return knownState === 'closed' ? 'Closed' : 'Open';
}

export const isMerged = ({ state }: LinkedPullRequest): boolean =>
  parsePullRequestState(state) === 'Merged';

const createEntry = (
  { number, url, state, updated_at }: PullRequestMetadata,
  conversation: Conversation,
  place: { id: string; context: string; branch: string } | null,
): LinkedPullRequest => ({
  linkedUrl: url,
  url,
  number,
  state,
  title: place?.context || conversation.title || `PR #${number}`,
  isTitleAwaited: true,
  updatedAt: updated_at || conversation.updated_at || '',
  author: null,
  authorEmail: null,
  avatarUrl: null,
  isConfirmed: false,
  worktreeId: place?.id ?? null,
  isOwn: place === null,
  branch: place?.branch ?? null,
});

/**
 * Returns the pull requests that are stored with a chat, each only once. If a pull request is stored both for a
 * worktree and for the chat itself, returns the entry of the worktree.
 */
export function getLinkedPullRequests(conversation: Conversation): LinkedPullRequest[] {
  const { worktrees, pull_request: chatPullRequest } = (conversation.metadata ?? {}) as {
    worktrees?: ConversationWorktrees | null;
    pull_request?: PullRequestMetadata | null;
  };
  const ofWorktrees = (worktrees?.items ?? []).flatMap((item) =>
    item.pull_request?.url ? createEntry(item.pull_request, conversation, item) : [],
  );
  const isKnown = chatPullRequest && ofWorktrees.some(({ url }) => url === chatPullRequest.url);
  return chatPullRequest?.url && !isKnown
    ? [...ofWorktrees, createEntry(chatPullRequest, conversation, null)]
    : ofWorktrees;
}

/** Creates an entry for a pull request that isn't stored with the chat yet. */
export const createLinkedPullRequest = (
  url: string,
  details: Partial<LinkedPullRequest> = {},
): LinkedPullRequest => ({
  linkedUrl: url,
  url,
  number: Number(url.split('/').at(-1)),
  title: 'Pull request',
  state: 'unknown',
  updatedAt: '',
  isConfirmed: false,
  worktreeId: null,
  isOwn: false,
  branch: null,
  author: null,
  authorEmail: null,
  avatarUrl: null,
  isTitleAwaited: details.title === undefined,
  ...details,
});

const getHostname = (url: string) => (URL.canParse(url) ? new URL(url).hostname : null);

/**
 * Returns whether two URLs are equal except for their ports. The local git host can get another port after a restart.
 */
const isSameWithoutPort = (url: string, linkedUrl: string): boolean =>
  getHostname(url) === getHostname(linkedUrl) &&
  URL.canParse(url) &&
  new URL(url).pathname.toLowerCase() === new URL(linkedUrl).pathname.toLowerCase();

/**
 * Finds the git host's details of a pull request. Compares URLs, because pull requests in different repositories can
 * have the same number.
 */
function findSummary(
  { linkedUrl, number }: LinkedPullRequest,
  summaries: readonly RepositoryPullRequestSummary[],
): RepositoryPullRequestSummary | undefined {
  const exactMatch = summaries.find(({ url }) => url === linkedUrl);
  if (exactMatch) return exactMatch;
  const summaryWithSameNumber = summaries.findLast((summary) => summary.number === number);
  if (!summaryWithSameNumber) return undefined;

  const { url, urlAliases = [] } = summaryWithSameNumber;
  // Whether the link is an alternative address of the pull request, which can have several.
  const isAlias =
    matchConversationPullRequest(linkedUrl, [url], new Map([[url, urlAliases]])) !== null;
  return isAlias || isSameWithoutPort(url, linkedUrl) ? summaryWithSameNumber : undefined;
}

export const addPullRequestSummaries = (
  entries: readonly LinkedPullRequest[],
  summaries: readonly RepositoryPullRequestSummary[],
): LinkedPullRequest[] =>
  entries.map((entry) => {
    const summary = findSummary(entry, summaries);
    if (!summary) return entry;
    const updatedAt = summary.updatedAt || entry.updatedAt;
    return { ...entry, ...summary, updatedAt, isTitleAwaited: false, isConfirmed: true };
  });

/**
 * Returns the pull requests that match the search text. Merged ones come after all others. Both groups are sorted by
 * date, with the newest first.
 */
export function searchPullRequests(
  entries: readonly LinkedPullRequest[],
  query: string,
): LinkedPullRequest[] {
  const searchPattern = createSearchPattern(query.trim());
  return entries
    .filter(({ title, number, state, author }) =>
      containsMatch([title, number, state, author ?? ''].join(' '), searchPattern),
    )
    .sort(
      (a, b) => Number(isMerged(a)) - Number(isMerged(b)) || b.updatedAt.localeCompare(a.updatedAt),
    );
}
