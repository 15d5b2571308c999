/*
 * Checks which differences between a checkout's live git state and a conversation's stored
 * metadata lead to a write. The conversation service is replaced by two in-memory functions: the
 * fetch returns the same record that was passed in, so the code sees no change made in the
 * meantime and goes on to the comparison. The two calls share one mock, so their order matters.
 */
import { expect, it, vi } from 'vitest';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import { persistBuiltGitActionMetadata } from './conversation-metadata';

it("persistBuiltGitActionMetadata saves a worktree's new branch, but keeps the stored repository folder", async () => {
  const git: ConversationGitMetadata = {
    mode: 'worktree',
    resolved_project_path: '/shop-worktrees/amber',
    worktree_path: '/shop-worktrees/amber',
    repo_root: '/store',
    branch: 'amber',
    base_branch: 'main',
    updated_at: 'now',
  };
  // The record has no pull request and the snapshot's pull request is null too, so only the git
  // part can end up in the patch.
  const conversation = { id: 'c', metadata: { git } };
  const updateConversationGitMetadata = vi.fn(async () => conversation);
  const fetchConversationForPromptContext = async () => conversation;
  const look = (seen: Partial<ConversationGitMetadata>) =>
    persistBuiltGitActionMetadata(
      conversation,
      { snapshot: { git: { ...git, repo_root: '/shop', ...seen }, scopedPrInfo: null } } as never,
      git.resolved_project_path,
      { fetchConversationForPromptContext, updateConversationGitMetadata },
    );

  await look({});
  // The live state differs from the stored one just in the repository folder, '/shop' against
  // '/store', and that alone must not cause a write.
  expect(updateConversationGitMetadata).not.toHaveBeenCalled();
  await look({ branch: 'other' });
  // The count covers both calls, so this also proves that the first one wrote nothing. The
  // expected patch still has '/store' from the stored metadata, although the snapshot said
  // '/shop'.
  expect(updateConversationGitMetadata).toHaveBeenCalledExactlyOnceWith('c', {
    metadata: { git: { ...git, branch: 'other' } },
  });
});
