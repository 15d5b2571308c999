import { containsMatch, createSearchPattern } from '../../../../base/common/search-pattern';
import type { ConversationWorktrees } from '../../../features/project-source/contract/conversation-record';
import type {
  PullRequestMetadata,
  RepositoryPullRequestSummary,
} from '../../../features/project-source/contract/pull-requests';
import { matchConversationPullRequest } from '../../pull-requests/pull-request-url';
import type { Conversation } from '../../services/cloud/conversations/conversation';

/** A pull request of a chat, as the chat remembers it and its host has told since. */
export interface LinkedPullRequest extends Omit<RepositoryPullRequestSummary, 'urlAliases'> {
  /** The chat's title stands in for its own, for which its host is asked. */
  isTitleAwaited: boolean;
  /** As the chat has it; together with the worktree it names the entry. */
  linkedUrl: string;
  urlAliases?: string[];
  /** The earlier checkout of the chat that it came from. */
  worktreeId: string | null;
  /** It came from where the chat works now. */
  isOwn: boolean;
  branch: string | null;
  /** Its host has said that it is there. */
  isConfirmed: boolean;
}

export const linkedPullRequestKey = ({ worktreeId, linkedUrl }: LinkedPullRequest): string =>
  worktreeId ? `worktree:${worktreeId}:${linkedUrl}` : `pull-request:${linkedUrl}`;

export type PullRequestState = 'Open' | 'Merged' | 'Closed';

export function readPullRequestState(state: string): PullRequestState {
  const known = state.toLowerCase();
  if (known === 'merged') return 'Merged';
  return known === 'closed' ? 'Closed' : 'Open';
}

export const isMerged = ({ state }: LinkedPullRequest): boolean =>
  readPullRequestState(state) === 'Merged';

const entryOf = (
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

/** Each once: the one of its worktree before the chat's own. */
export function linkedPullRequestsOf(conversation: Conversation): LinkedPullRequest[] {
  const { worktrees, pull_request: own } = (conversation.metadata ?? {}) as {
    worktrees?: ConversationWorktrees | null;
    pull_request?: PullRequestMetadata | null;
  };
  const ofWorktrees = (worktrees?.items ?? []).flatMap((item) =>
    item.pull_request?.url ? entryOf(item.pull_request, conversation, item) : [],
  );
  const isKnown = own && ofWorktrees.some(({ url }) => url === own.url);
  return own?.url && !isKnown ? [...ofWorktrees, entryOf(own, conversation, null)] : ofWorktrees;
}

/** One that something else than the chat's record has named. */
export const namedPullRequest = (
  url: string,
  facts: Partial<LinkedPullRequest> = {},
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
  isTitleAwaited: facts.title === undefined,
  ...facts,
});

const hostOf = (url: string) => (URL.canParse(url) ? new URL(url).hostname : null);

/** What the host says of a chat's pull request. Another repository may have the same number. */
function findSummary(
  { linkedUrl, number }: LinkedPullRequest,
  summaries: readonly RepositoryPullRequestSummary[],
): RepositoryPullRequestSummary | undefined {
  const same = summaries.find(({ url }) => url === linkedUrl);
  if (same) return same;
  const candidate = summaries.findLast((summary) => summary.number === number);
  if (!candidate) return undefined;
  const { url, urlAliases = [] } = candidate;
  const isSame =
    matchConversationPullRequest(linkedUrl, [url], new Map([[url, urlAliases]])) !== null ||
    // A host that has moved: only the port is another.
    (hostOf(url) === hostOf(linkedUrl) &&
      URL.canParse(url) &&
      new URL(url).pathname.toLowerCase() === new URL(linkedUrl).pathname.toLowerCase());
  return isSame ? candidate : undefined;
}

/** The entries as their host has them now; the others stay as the chat remembers them. */
export const withSummaries = (
  entries: readonly LinkedPullRequest[],
  summaries: readonly RepositoryPullRequestSummary[],
): LinkedPullRequest[] =>
  entries.map((entry) => {
    const summary = findSummary(entry, summaries);
    if (!summary) return entry;
    const updatedAt = summary.updatedAt || entry.updatedAt;
    return { ...entry, ...summary, updatedAt, isTitleAwaited: false, isConfirmed: true };
  });

/** The newest first; merged ones after all others. */
export function searchPullRequests(
  entries: readonly LinkedPullRequest[],
  searched: string,
): LinkedPullRequest[] {
  const wanted = createSearchPattern(searched.trim());
  return entries
    .filter(({ title, number, state, author }) =>
      containsMatch([title, number, state, author ?? ''].join(' '), wanted),
    )
    .sort(
      (one, other) =>
        Number(isMerged(one)) - Number(isMerged(other)) ||
        other.updatedAt.localeCompare(one.updatedAt),
    );
}
