import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import { isSameFolder } from '../../../../../../base/node/canonical-path';
import { withProjectGitLock } from '../../../../../../base/node/git';
import type {
  ConversationMetadataPatch,
  ConversationRecord,
} from '../../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestInfo } from '../../../contract/pull-requests';
import { readGitPublishState } from '../../publishing/publish-state';
import type { ConversationGitCalls } from '../git-context';
import { gitMetadataEquals, mergeLiveGitMetadata } from '../observation/git-metadata';
import type { GitActionViewRead } from './git-action-view';
import {
  prInfoToPullRequestMetadata,
  pullRequestMetadataEquals,
  shouldClearPersistedPullRequest,
} from './pull-request-metadata';

const conversations = new KeyedQueue();

/** Runs the operations on a conversation's git metadata one after another. A failed one doesn't stop the next. */
export const withConversationGitMetadataLock = <Result>(
  conversationId: string,
  operation: () => Promise<Result>,
): Promise<Result> => conversations.run(conversationId, operation);

/**
 * Locks first the conversation and then the repository while the conversation's checkout is changed. The order must be
 * the same everywhere to avoid a deadlock.
 */
const withBindingLocks = <Result>(
  conversationId: string,
  lockPath: string | null | undefined,
  operation: () => Promise<Result>,
): Promise<Result> =>
  withConversationGitMetadataLock(conversationId, () =>
    lockPath ? withProjectGitLock(lockPath, operation) : operation(),
  );

async function write(
  calls: ConversationGitCalls,
  conversation: ConversationRecord,
  patch: ConversationMetadataPatch['metadata'],
): Promise<ConversationRecord> {
  if (Object.keys(patch).length === 0 || !conversation.id) return conversation;
  return calls.updateConversationGitMetadata(conversation.id, { metadata: patch });
}

/**
 * Updates a conversation's git metadata with the state of its checkout, unless the conversation has changed to another
 * checkout in the meantime.
 */
export async function persistBuiltGitActionMetadata(
  conversation: ConversationRecord | null,
  read: GitActionViewRead,
  projectPath: string,
  calls: ConversationGitCalls,
): Promise<ConversationRecord | null> {
  if (!conversation?.id) return conversation;
  const { id } = conversation;
  const { git: checkoutGit, scopedPrInfo } = read.snapshot;
  const gitBeforeReading = conversation.metadata?.git;
  const lockPath = checkoutGit?.repo_root || gitBeforeReading?.repo_root || projectPath;
  return withBindingLocks(id, lockPath, async () => {
    const current = await calls.fetchConversationForPromptContext(id);
    if (!current) return null;
    const { git: storedGit, pull_request: storedPullRequest } = current.metadata ?? {};
    // The stored metadata may have changed while the checkout was being read.
    const hasChangedCheckout = !gitMetadataEquals(storedGit ?? null, gitBeforeReading ?? null);
    const isOfOtherFolder =
      gitBeforeReading && !isSameFolder(gitBeforeReading.resolved_project_path, projectPath);
    if (hasChangedCheckout || isOfOtherFolder) return current;

    const patch: ConversationMetadataPatch['metadata'] = {};
    const mergedGit = checkoutGit && mergeLiveGitMetadata(storedGit, checkoutGit);
    if (mergedGit && !gitMetadataEquals(mergedGit, storedGit)) patch.git = mergedGit;

    const pullRequest = prInfoToPullRequestMetadata(scopedPrInfo, checkoutGit);
    if (pullRequest) {
      const isChanged = !pullRequestMetadataEquals(pullRequest, storedPullRequest);
      if (isChanged) patch.pull_request = pullRequest;
    } else if (shouldClearPersistedPullRequest(storedPullRequest, read)) {
      patch.pull_request = null;
    }
    return write(calls, current, patch);
  });
}

/**
 * After a git action on a pull request, stores this pull request in the conversation's metadata. Does nothing if
 * another branch has been checked out in the meantime.
 */
export async function persistGitActionPullRequestMetadata(
  conversation: ConversationRecord | null,
  pr: PullRequestInfo,
  git: ConversationGitMetadata | null,
  calls: ConversationGitCalls,
): Promise<ConversationRecord | null> {
  const pullRequest = prInfoToPullRequestMetadata(pr, git);
  if (!conversation?.id || !pullRequest) return conversation;
  const { id } = conversation;
  const lockPath = git?.repo_root || conversation.metadata?.git?.repo_root;
  return withBindingLocks(id, lockPath, async () => {
    const current = await calls.fetchConversationForPromptContext(id);
    if (!current) return null;
    const { git: storedGit, pull_request: storedPullRequest } = current.metadata ?? {};
    const { branch } = pullRequest;
    if (git) {
      const checkout = git.resolved_project_path;
      if (storedGit && !isSameFolder(storedGit.resolved_project_path, checkout)) return current;
      const state = await readGitPublishState(checkout);
      if (state.branch !== branch) return current;
    }

    const patch: ConversationMetadataPatch['metadata'] = {};
    const isOtherBranch = git && storedGit && branch && storedGit.branch !== branch;
    if (isOtherBranch) {
      patch.git = { ...storedGit, branch, updated_at: new Date().toISOString() };
    }
    if (!pullRequestMetadataEquals(pullRequest, storedPullRequest)) {
      patch.pull_request = pullRequest;
    }
    return write(calls, current, patch);
  });
}
