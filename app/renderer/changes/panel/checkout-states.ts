import type { ConversationWorktrees } from '../../../features/project-source/contract/conversation-record';
import type { ConversationGitMetadata } from '../../../features/project-source/contract/git-context';
import type { PullRequestMetadata } from '../../../features/project-source/contract/pull-requests';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { CheckoutChanges, ListedChanges } from '../lists/change-lists';
import {
  type CommittedChangeSet,
  hasUncommittedFiles,
  type LocalChangeSet,
} from '../lists/change-sets';
import {
  type LinkedPullRequest,
  linkedPullRequestKey,
  parsePullRequestState,
} from '../pull-requests/linked-pull-requests';

/** A checkout in which the chat works or has worked. */
interface ChatCheckout {
  /** "local" for the project folder, or "worktree:" followed by the worktree's ID. */
  id: string;
  /** The name to show for the checkout. Null if the chat has only one. */
  label: string | null;
  path: string | null;
  branch: string | null;
  /** Whether the chat currently works in this checkout. */
  isActive: boolean;
}

interface ChatPlace {
  conversation: Conversation | null;
  projectPath: string | null;
  /** The current branch according to git. */
  branch: string | null;
}

/** Lists the checkouts of a chat: first the one in which it works, then the others, beginning with the newest. */
export function listChatCheckouts({
  conversation,
  projectPath,
  branch,
}: ChatPlace): ChatCheckout[] {
  const { worktrees, git } = (conversation?.metadata ?? {}) as {
    worktrees?: ConversationWorktrees | null;
    git?: ConversationGitMetadata | null;
  };
  const newestWorktrees = (worktrees?.items ?? []).toSorted((a, b) =>
    b.created_at.localeCompare(a.created_at),
  );
  const currentWorktree = newestWorktrees.find(({ id }) => id === worktrees?.selected_id);
  const currentBranch = branch ?? git?.branch ?? null;
  const checkouts = newestWorktrees.map((worktree) => {
    const isActive = worktree === currentWorktree;
    return {
      id: `worktree:${worktree.id}`,
      label: worktree.context || worktree.branch || 'Worktree',
      path: worktree.path,
      branch: worktree.branch || (isActive ? currentBranch : null),
      isActive,
    };
  });
  if (currentWorktree) {
    return checkouts.sort((a, b) => Number(b.isActive) - Number(a.isActive));
  }

  // The project folder, in which a chat works if it currently has no worktree.
  const projectFolder = {
    id: 'local',
    label: newestWorktrees.length > 0 ? (currentBranch ?? 'Project folder') : null,
    path: projectPath,
    branch: currentBranch,
    isActive: true,
  };
  return [projectFolder, ...checkouts];
}

/**
 * Returns the head commit of each merged pull request of the chat. These commits are needed to recognize merged
 * changes, because the main branch doesn't contain them after a squash merge.
 */
export function getMergedPullRequestHeads(conversation: Conversation | null): string[] {
  const { worktrees, pull_request } = (conversation?.metadata ?? {}) as {
    worktrees?: ConversationWorktrees | null;
    pull_request?: PullRequestMetadata | null;
  };
  return [pull_request, ...(worktrees?.items ?? []).map((item) => item.pull_request)].flatMap(
    (pr) => (pr?.head_sha && parsePullRequestState(pr.state) === 'Merged' ? pr.head_sha : []),
  );
}

type LoadState<Changes> =
  | { status: 'loading' }
  /** If `error` is set, `changes` are the last known ones, because they could not be read again. */
  | { status: 'ready'; changes: Changes; error?: string }
  | { status: 'error'; error: string };

export interface CheckoutState extends ChatCheckout {
  /**
   * Whether the worktree was deleted because the chat no longer uses it. In this case, its missing folder isn't an
   * error.
   */
  isWorktreeRemoved?: boolean;
  uncommitted: LoadState<LocalChangeSet>;
  committed: LoadState<CommittedChangeSet>;
}

function loadState<Changes>(
  { changes, error }: ListedChanges<Changes>,
  isActive: boolean,
): LoadState<Changes> {
  if (changes !== undefined && (isActive || error === undefined)) {
    return { status: 'ready', changes, error };
  }
  return error === undefined ? { status: 'loading' } : { status: 'error', error };
}

export const createCheckoutState = (
  checkout: ChatCheckout,
  { uncommitted, committed }: CheckoutChanges,
  mergedCommits: readonly string[] = [],
): CheckoutState => {
  const { changes } = committed;
  const isMerged = changes?.head !== undefined && mergedCommits.includes(changes.head);
  const unmerged = isMerged ? { ...committed, changes: { files: [], commitCount: 0 } } : committed;
  return {
    ...checkout,
    isWorktreeRemoved: !checkout.isActive && uncommitted.isGone === true,
    uncommitted: loadState(uncommitted, checkout.isActive),
    committed: loadState(unmerged, checkout.isActive),
  };
};

/** The uncommitted and committed changes that the user can open. Null if there are none. */
interface NonEmptyChanges {
  uncommitted: { key: string; changes: LocalChangeSet } | null;
  committed: { key: string; changes: CommittedChangeSet } | null;
}

export function replaceEmptyChangesWithNull({
  id,
  uncommitted,
  committed,
}: CheckoutState): NonEmptyChanges {
  const isDirty = uncommitted.status === 'ready' && hasUncommittedFiles(uncommitted.changes);
  const isAhead = committed.status === 'ready' && committed.changes.commitCount > 0;
  return {
    uncommitted: isDirty ? { key: `${id}:uncommitted`, changes: uncommitted.changes } : null,
    committed: isAhead ? { key: `${id}:committed`, changes: committed.changes } : null,
  };
}

export function getCheckoutErrors({
  isWorktreeRemoved,
  uncommitted,
  committed,
}: CheckoutState): string[] {
  if (isWorktreeRemoved) return [];
  const parts = [uncommitted, committed];
  return [...new Set(parts.flatMap((state) => (state.status === 'error' ? state.error : [])))];
}

export const isLoading = ({ uncommitted, committed }: CheckoutState): boolean =>
  uncommitted.status === 'loading' || committed.status === 'loading';

const belongsToCheckout = (
  { id, isActive }: CheckoutState,
  { worktreeId, isOwn }: LinkedPullRequest,
): boolean => (worktreeId === null ? isOwn && isActive : id === `worktree:${worktreeId}`);

export const getPullRequestsOfCheckout = (
  state: CheckoutState,
  pullRequests: readonly LinkedPullRequest[],
): LinkedPullRequest[] => pullRequests.filter((entry) => belongsToCheckout(state, entry));

/** Returns the pull requests that belong to none of the chat's checkouts. */
export const getPullRequestsWithoutCheckout = (
  states: readonly CheckoutState[],
  pullRequests: readonly LinkedPullRequest[],
): LinkedPullRequest[] =>
  pullRequests.filter(
    (entry) =>
      entry.worktreeId === null && !states.some((state) => belongsToCheckout(state, entry)),
  );

/**
 * Returns the keys of a worktree's changes and pull requests, and the number of its rows. The number includes status
 * rows, such as errors, which have no key.
 */
function worktreeDetailKeys(
  state: CheckoutState,
  pullRequests: readonly LinkedPullRequest[],
): { keys: string[]; rowCount: number } {
  const { uncommitted, committed } = replaceEmptyChangesWithNull(state);
  const changes = [uncommitted, committed].filter((change) => change !== null);
  const ownPullRequests = getPullRequestsOfCheckout(state, pullRequests);
  const keys = [...changes.map(({ key }) => key), ...ownPullRequests.map(linkedPullRequestKey)];
  // Whether there is a row that says that this worktree has no changes. Such rows are only shown if the chat has
  // several worktrees.
  const hasCleanRow = state.label !== null && keys.length === 0 && !state.isWorktreeRemoved;
  const hasStatusRow = isLoading(state) || getCheckoutErrors(state).length > 0 || hasCleanRow;
  return { keys, rowCount: hasStatusRow ? keys.length + 1 : keys.length };
}

/**
 * Returns the key of the only change, or null if the list has more than one row. A single change is shown directly,
 * without the list.
 */
export function autoSelectedChangeKey(
  states: readonly CheckoutState[],
  pullRequests: readonly LinkedPullRequest[],
): string | null {
  const checkouts = states.map((state) => worktreeDetailKeys(state, pullRequests));
  const otherPullRequests = getPullRequestsWithoutCheckout(states, pullRequests);
  const keys = [
    ...checkouts.flatMap((checkout) => checkout.keys),
    ...otherPullRequests.map(linkedPullRequestKey),
  ];
  const checkoutRowCount = checkouts.reduce((sum, checkout) => sum + checkout.rowCount, 0);
  const rowCount = checkoutRowCount + otherPullRequests.length;
  // A single change is opened directly, without the list. But if the list has another row, such as an error, the list
  // must be shown, because that row is only visible there.
  const isSingleChange = keys.length === 1 && rowCount === 1;
  return isSingleChange ? (keys[0] ?? null) : null;
}
