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
  const { git, scopedPrInfo } = read.snapshot;
  const before = conversation.metadata?.git;
  return withBindingLocks(id, git?.repo_root || before?.repo_root || projectPath, async () => {
    const current = await calls.fetchConversationForPromptContext(id);
    if (!current) return null;
    const { git: binding, pull_request: stored } = current.metadata ?? {};
    const hasMoved =
      !gitMetadataEquals(binding ?? null, before ?? null) ||
      (before && !isSameFolder(before.resolved_project_path, projectPath));
    if (hasMoved) return current;

    // Keeps the stored repository folder if the project was moved after the snapshot was taken.
    const currentGit = git && mergeLiveGitMetadata(binding, git);
    const pullRequest = prInfoToPullRequestMetadata(scopedPrInfo, git);
    const isNew = pullRequest && !pullRequestMetadataEquals(pullRequest, stored);
    return write(calls, current, {
      ...(currentGit && !gitMetadataEquals(currentGit, binding) && { git: currentGit }),
      ...(isNew && { pull_request: pullRequest }),
      ...(!pullRequest && shouldClearPersistedPullRequest(stored, read) && { pull_request: null }),
    });
  });
}

/** Stores the pull request of an action in the conversation, unless another branch is checked out by now. */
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
    const { git: binding, pull_request: stored } = current.metadata ?? {};
    const { branch } = pullRequest;
    if (git) {
      const checkout = git.resolved_project_path;
      if (binding && !isSameFolder(binding.resolved_project_path, checkout)) return current;
      if ((await readGitPublishState(checkout)).branch !== branch) return current;
    }
    const isOtherBranch = git && binding && branch && binding.branch !== branch;
    return write(calls, current, {
      ...(isOtherBranch && {
        git: { ...binding, branch, updated_at: new Date().toISOString() },
      }),
      ...(!pullRequestMetadataEquals(pullRequest, stored) && { pull_request: pullRequest }),
    });
  });
}
