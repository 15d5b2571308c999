/*
 * Builds the description of a checkout that git actions work with, and converts it to and from
 * what a conversation stores. A context is derived from git on disk, flattened into metadata with
 * snake_case keys, and sent through calls that the caller passes in. The stored metadata can later
 * be compared with a context to see whether both mean the same worktree. No state is kept here
 * between calls.
 */
import { isSameFolder } from '../../../../../base/node/canonical-path';
import type {
  ConversationMetadataPatch,
  ConversationRecord,
} from '../../contract/conversation-record';
import type { ConversationGitMetadata, GitContext } from '../../contract/git-context';
import { readCheckedOutBranch } from './branch-names';
import { detectDefaultBranch } from './default-branch';
import { run } from './run-command';
import { canonicalFilesystemPath } from './validate-project';

export const NO_LOCAL_BRANCH = 'Check out a local branch before using git actions in Vostrel.';

/**
 * Returns the git context for a repository's top-level folder. Uses `knownBase` as the base branch. If `knownBase` is
 * empty, finds the base branch.
 */
export async function buildLocalContext(
  projectPath: string,
  knownBase?: string | null,
): Promise<GitContext> {
  // Git answers with the top-level folder even when it runs in a subfolder, so the result has to
  // be compared with `projectPath` below.
  const topLevel = canonicalFilesystemPath(
    await run('git', ['rev-parse', '--show-toplevel'], projectPath),
  );
  const branch = await readCheckedOutBranch(projectPath);
  // For a project at `/repo/packages/app`, git reports `/repo`, and this throws instead of letting
  // git actions affect the whole repository.
  if (!isSameFolder(topLevel, projectPath)) {
    throw new Error('Git workflows require registering the repository root.');
  }
  if (!branch) {
    throw new Error(NO_LOCAL_BRANCH);
  }
  return {
    mode: 'local',
    originalProjectPath: topLevel,
    resolvedProjectPath: topLevel,
    branch,
    baseBranch: knownBase || (await detectDefaultBranch(projectPath)),
    repoRoot: topLevel,
    worktreePath: null,
  };
}

/**
 * Missing optional values become null. `updated_at` is the time of this call, so converting the
 * same context twice gives different results.
 */
export const contextToMetadata = (context: GitContext): ConversationGitMetadata => ({
  mode: context.mode,
  resolved_project_path: context.resolvedProjectPath,
  branch: context.branch,
  base_branch: context.baseBranch ?? null,
  repo_root: context.repoRoot,
  worktree_path: context.worktreePath ?? null,
  updated_at: new Date().toISOString(),
});

/** Returns whether the conversation's metadata names the same worktree and branch as this context. */
export function conversationMatchesWorktreeContext(
  conversation: ConversationRecord,
  context: GitContext,
): boolean {
  const git = conversation.metadata?.git;
  // Without stored git metadata, `git?.mode` is undefined, so the conversation doesn't match.
  if (git?.mode !== 'worktree' || git.branch !== context.branch) return false;
  // The base branch isn't compared, so a conversation still matches after only its base has
  // changed.
  return (
    isSameFolder(git.resolved_project_path, context.resolvedProjectPath) &&
    isSameFolder(git.worktree_path, context.worktreePath) &&
    isSameFolder(git.repo_root, context.repoRoot)
  );
}

/** Calls to the cloud service that read a conversation or update its checkout. */
export interface ConversationGitCalls {
  fetchConversationForPromptContext(conversationId: string): Promise<ConversationRecord | null>;
  updateConversationGitMetadata(
    conversationId: string,
    update: ConversationMetadataPatch,
  ): Promise<ConversationRecord>;
}

export interface ProjectConversationCalls extends ConversationGitCalls {
  fetchConversationsOfProject(projectId: string): Promise<ConversationRecord[]>;
}

/** Stores the checkout in which the conversation works. Doesn't change the rest of its metadata. */
export const persistConversationGitMetadata = (
  calls: ConversationGitCalls,
  conversationId: string,
  context: GitContext,
  more: ConversationMetadataPatch['metadata'] = {},
): Promise<ConversationRecord> =>
  calls.updateConversationGitMetadata(conversationId, {
    metadata: { git: contextToMetadata(context), ...more },
  });

/**
 * Turns a null result into an error, so callers always continue with a record. If the fetch itself
 * rejects, that error is passed on unchanged.
 */
export async function fetchConversationForWorktreeReconciliation(
  calls: ConversationGitCalls,
  conversationId: string,
): Promise<ConversationRecord> {
  const conversation = await calls.fetchConversationForPromptContext(conversationId);
  if (conversation) return conversation;
  throw new Error('Authoritative conversation state was unavailable after worktree handoff.');
}
