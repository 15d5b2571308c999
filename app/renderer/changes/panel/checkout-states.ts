import type { ConversationWorktrees } from '../../../features/project-source/contract/conversation-record';
import type { ConversationGitMetadata } from '../../../features/project-source/contract/git-context';
import type { PullRequestMetadata } from '../../../features/project-source/contract/pull-requests';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { CheckoutChanges, ListedChanges } from '../lists/change-lists';
import {
  type CommittedChangeSet,
  hasChangedPaths,
  type LocalChangeSet,
} from '../lists/change-sets';
import {
  type LinkedPullRequest,
  linkedPullRequestKey,
  readPullRequestState,
} from '../pull-requests/linked-pull-requests';

/** A folder in which the chat works, or has worked. */
interface ChatCheckout {
  /** "local" for the folder itself, "worktree:" and its id for a worktree. */
  id: string;
  /** Null where there is only one. */
  label: string | null;
  path: string | null;
  branch: string | null;
  /** The chat works in it now. */
  isActive: boolean;
}

interface ChatPlace {
  conversation: Conversation | null;
  projectPath: string | null;
  /** As git says it. */
  branch: string | null;
}

/** The folders of a chat: first the one in which it works, then the others, the newest first. */
export function chatCheckouts({ conversation, projectPath, branch }: ChatPlace): ChatCheckout[] {
  const { worktrees, git } = (conversation?.metadata ?? {}) as {
    worktrees?: ConversationWorktrees | null;
    git?: ConversationGitMetadata | null;
  };
  const items = (worktrees?.items ?? []).toSorted((a, b) =>
    b.created_at.localeCompare(a.created_at),
  );
  const active = items.find(({ id }) => id === worktrees?.selected_id);
  const ownBranch = branch ?? git?.branch ?? null;
  const checkouts = items.map((item) => ({
    id: `worktree:${item.id}`,
    label: item.context || item.branch || 'Worktree',
    path: item.path,
    branch: item.branch || (item === active ? ownBranch : null),
    isActive: item === active,
  }));
  if (active) return checkouts.sort((a, b) => Number(b.isActive) - Number(a.isActive));
  const label = items.length > 0 ? (ownBranch ?? 'Project folder') : null;
  const folder = { id: 'local', label, path: projectPath, branch: ownBranch, isActive: true };
  return [folder, ...checkouts];
}

/** The last commits of the chat's merged pull requests: the trunk has their work, though maybe as another commit. */
export function mergedHeads(conversation: Conversation | null): string[] {
  const { worktrees, pull_request } = (conversation?.metadata ?? {}) as {
    worktrees?: ConversationWorktrees | null;
    pull_request?: PullRequestMetadata | null;
  };
  return [pull_request, ...(worktrees?.items ?? []).map((item) => item.pull_request)].flatMap(
    (pr) => (pr?.head_sha && readPullRequestState(pr.state) === 'Merged' ? pr.head_sha : []),
  );
}

type LoadState<Changes> =
  | { status: 'loading' }
  /** With an error these are the last ones that could be read. */
  | { status: 'ready'; changes: Changes; error?: string }
  | { status: 'error'; error: string };

export interface CheckoutState extends ChatCheckout {
  /** The chat works elsewhere now, and somebody has removed the folder: there is nothing to be missed. */
  isTidiedUp?: boolean;
  uncommitted: LoadState<LocalChangeSet>;
  committed: LoadState<CommittedChangeSet>;
}

/** Where the chat works, what was seen last says more than why it can't be read just now. */
function loadState<Changes>(
  { changes, error }: ListedChanges<Changes>,
  isActive: boolean,
): LoadState<Changes> {
  if (changes !== undefined && (isActive || error === undefined)) {
    return { status: 'ready', changes, error };
  }
  return error === undefined ? { status: 'loading' } : { status: 'error', error };
}

export const checkoutState = (
  checkout: ChatCheckout,
  { uncommitted, committed }: CheckoutChanges,
  merged: readonly string[] = [],
): CheckoutState => {
  const { changes } = committed;
  const isMerged = changes?.head !== undefined && merged.includes(changes.head);
  const left = isMerged ? { ...committed, changes: { files: [], commitCount: 0 } } : committed;
  return {
    ...checkout,
    isTidiedUp: !checkout.isActive && uncommitted.isGone === true,
    uncommitted: loadState(uncommitted, checkout.isActive),
    committed: loadState(left, checkout.isActive),
  };
};

/** What can be opened of a checkout. */
interface ChangeDetails {
  uncommitted: { key: string; changes: LocalChangeSet } | null;
  committed: { key: string; changes: CommittedChangeSet } | null;
}

export function detailsOf({ id, uncommitted, committed }: CheckoutState): ChangeDetails {
  const isDirty = uncommitted.status === 'ready' && hasChangedPaths(uncommitted.changes);
  const isAhead = committed.status === 'ready' && committed.changes.commitCount > 0;
  return {
    uncommitted: isDirty ? { key: `${id}:uncommitted`, changes: uncommitted.changes } : null,
    committed: isAhead ? { key: `${id}:committed`, changes: committed.changes } : null,
  };
}

export function errorsOf({ isTidiedUp, uncommitted, committed }: CheckoutState): string[] {
  if (isTidiedUp) return [];
  const parts = [uncommitted, committed];
  return [...new Set(parts.flatMap((state) => (state.status === 'error' ? state.error : [])))];
}

export const isLoading = ({ uncommitted, committed }: CheckoutState): boolean =>
  uncommitted.status === 'loading' || committed.status === 'loading';

const isOfCheckout = (
  { id, isActive }: CheckoutState,
  { worktreeId, isOwn }: LinkedPullRequest,
): boolean => (worktreeId === null ? isOwn && isActive : id === `worktree:${worktreeId}`);

/** Those that stand with the checkout in the list. */
export const pullRequestsOf = (
  state: CheckoutState,
  pullRequests: readonly LinkedPullRequest[],
): LinkedPullRequest[] => pullRequests.filter((entry) => isOfCheckout(state, entry));

/** Those that came from none of the chat's checkouts. */
export const otherPullRequests = (
  states: readonly CheckoutState[],
  pullRequests: readonly LinkedPullRequest[],
): LinkedPullRequest[] =>
  pullRequests.filter(
    (entry) => entry.worktreeId === null && !states.some((state) => isOfCheckout(state, entry)),
  );

/** The keys of what can be opened, and how many rows the checkout has in the list. */
function worktreeDetailKeys(
  state: CheckoutState,
  pullRequests: readonly LinkedPullRequest[],
): { keys: string[]; rowCount: number } {
  const { uncommitted, committed } = detailsOf(state);
  const keys = [
    ...[uncommitted, committed].flatMap((detail) => detail?.key ?? []),
    ...pullRequestsOf(state, pullRequests).map(linkedPullRequestKey),
  ];
  // The worktrees of a chat that has several say also that there is nothing in them.
  const saysNothing = state.label !== null && keys.length === 0 && !state.isTidiedUp;
  const hasStatus = isLoading(state) || errorsOf(state).length > 0 || saysNothing;
  return { keys, rowCount: keys.length + Number(hasStatus) };
}

/** A list of a single row is no list: what it leads to is shown at once. */
export function autoSelectedChangeKey(
  states: readonly CheckoutState[],
  pullRequests: readonly LinkedPullRequest[],
): string | null {
  const others = otherPullRequests(states, pullRequests).map((entry) => ({
    keys: [linkedPullRequestKey(entry)],
    rowCount: 1,
  }));
  const all = [...states.map((state) => worktreeDetailKeys(state, pullRequests)), ...others];
  const [key = null, ...further] = all.flatMap(({ keys }) => keys);
  const rowCount = all.reduce((sum, state) => sum + state.rowCount, 0);
  return further.length === 0 && rowCount === 1 ? key : null;
}
