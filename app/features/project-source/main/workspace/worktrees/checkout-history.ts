import { randomBytes } from 'node:crypto';
import type {
  ConversationMetadataPatch,
  ConversationRecord,
  ConversationWorktreeItem,
  ConversationWorktrees,
} from '../../../contract/conversation-record';
import type { PullRequestMetadata } from '../../../contract/pull-requests';

const MAX_METADATA_BYTES = 16 * 1024;

const isSamePullRequest = (one: PullRequestMetadata, other: PullRequestMetadata) =>
  one.number === other.number && one.url === other.url;

/**
 * Returns the conversation's list of previous checkouts, including the one that the conversation is about to leave.
 * Returns null if that checkout has no pull request.
 */
export function rememberLeftCheckout({
  metadata,
}: ConversationRecord): ConversationWorktrees | null {
  const { git, pull_request, worktrees } = metadata ?? {};
  if (!git || !pull_request) return null;
  const { repo_root, resolved_project_path: path, base_branch } = git;
  const branch = pull_request.branch ?? git.branch;
  const items = worktrees?.items ?? [];
  const hasSameBranch = (item: ConversationWorktreeItem) =>
    item.repo_root === repo_root && item.branch === branch;
  const existingItems = items.filter(hasSameBranch);
  if (existingItems.length === 0) {
    const newItem: ConversationWorktreeItem = {
      id: `wt_${randomBytes(12).toString('hex')}`,
      path,
      repo_root,
      branch,
      base_branch,
      context: 'Previous PR checkout',
      created_at: new Date().toISOString(),
      pull_request,
    };
    return { selected_id: null, items: [...items, newItem] };
  }

  // If an existing item has a different path, only its pull request can show whether it describes this checkout.
  const isAmbiguous = existingItems.some((item) => !item.pull_request && item.path !== path);
  if (isAmbiguous) throw new Error('The current checkout has ambiguous worktree history.');
  const hasOtherPullRequest = existingItems.some(
    (item) => item.pull_request && !isSamePullRequest(item.pull_request, pull_request),
  );
  if (hasOtherPullRequest) throw new Error('The current checkout has conflicting PR history.');
  const updatedItems = items.map((item) =>
    hasSameBranch(item) ? { ...item, pull_request } : item,
  );
  return { selected_id: null, items: updatedItems };
}

/**
 * Throws if a conversation's metadata would become too large for the cloud service. The service counts six characters
 * for each non-ASCII one, because it stores them as escape sequences.
 */
export function assertMetadataFitsSizeLimit(
  { metadata }: ConversationRecord,
  patch: ConversationMetadataPatch['metadata'],
): void {
  const text = JSON.stringify({ ...metadata, ...patch });
  const size = [...text].reduce((sum, character) => {
    const isPlain = character.charCodeAt(0) < 128;
    return sum + (isPlain ? 1 : 6 * character.length);
  }, 0);
  if (size > MAX_METADATA_BYTES) {
    throw new Error(
      'Conversation PR history exceeds the 16 KB metadata limit. No checkout was changed. Continue in a new chat.',
    );
  }
}
