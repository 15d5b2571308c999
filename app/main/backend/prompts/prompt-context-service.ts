/*
 * Builds the git context of a prompt from the conversation's saved git metadata and, unless the
 * user is a collaborator, the observed state of the checkout. Conversation records are cached for
 * a short time and shared by concurrent callers. Each invalidation raises the conversation's
 * generation number, by which a build in progress notices that its record is outdated and reads
 * again. `prefetch` runs the same build ahead of time, so that the next prompt finds the record in
 * the cache.
 */
import type {
  GitPromptContext,
  PromptContext,
} from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import { withAbortSignal } from '../../../../base/common/deadline';
import type { ConversationRecord } from '../../../features/project-source/contract/conversation-record';
import type { ConversationGitMetadata } from '../../../features/project-source/contract/git-context';
import type { GitContextService } from '../../../features/project-source/main/workspace/observation/git-context-service';
import type { PublishStatePromptSummary } from '../../../features/project-source/main/workspace/observation/prompt-git-context';

export interface PromptContextServiceOptions {
  getConversation: (conversationId: string) => Promise<ConversationRecord | null>;
  gitContextService: Pick<GitContextService, 'promptContext'>;
  now?: () => number;
}

/**
 * One cached read, stored as a promise so that callers can join it before it has finished.
 */
interface ConversationRead {
  readAt: number;
  value: Promise<ConversationRecord | null>;
  /**
   * The update time named by the caller that started the read. It stands in for `gitUpdatedAt`
   * until the record has arrived.
   */
  requestedGitUpdatedAt?: string | null;
  /** When the git metadata in the loaded conversation was last updated. Undefined while the conversation is loading. */
  gitUpdatedAt?: string | null;
}

const PROMPT_CONTEXT_CONVERSATION_TTL_MS = 30_000;
/**
 * Limits the repeated reads, so that a steady stream of invalidations can't hold up a prompt
 * forever.
 */
const MAX_SUPERSEDED_READS = 3;
const GIT_PROMPT_REFRESH_AWAIT_MS = 250;

const getGitMetadata = (conversation: ConversationRecord | null): ConversationGitMetadata | null =>
  conversation?.metadata?.git ?? null;

const getCommonFields = (binding: ConversationGitMetadata) => ({
  schema_version: 1,
  advisory: true,
  mode: binding.mode,
  branch: binding.branch,
  base_branch: binding.base_branch ?? null,
  resolved_project_path: binding.resolved_project_path,
  repo_root: binding.repo_root,
  worktree_path: binding.worktree_path ?? null,
});

/**
 * Describes the checkout from saved metadata alone, so it has no file counts, head commit or
 * upstream state.
 */
export const cachedGitPromptContextFromMetadata = (
  binding: ConversationGitMetadata,
): GitPromptContext => ({
  ...getCommonFields(binding),
  freshness: 'cached',
  refresh_in_progress: false,
  updated_at: binding.updated_at,
});

/**
 * Creates a prompt's git context from the conversation's git metadata and the current state of its checkout. The state
 * is omitted if it couldn't be read.
 */
export function gitPromptContextFromMetadata(
  binding: ConversationGitMetadata,
  summary: PublishStatePromptSummary,
): GitPromptContext {
  const context: GitPromptContext = {
    ...getCommonFields(binding),
    freshness: summary.freshness,
    cache_key: summary.cacheKey,
    observed_at: summary.observedAt,
    stale_after: summary.staleAfter,
    expires_at: summary.expiresAt,
    refresh_in_progress: summary.refreshInProgress,
    diagnostics: null,
    updated_at: summary.updatedAt,
  };
  // An unavailable summary gives diagnostics in place of the working tree state, so those fields
  // are left out instead of being sent as zeros.
  if (summary.freshness === 'unavailable') {
    return { ...context, diagnostics: summary.diagnostics };
  }
  const { staged, unstaged, untracked, conflicted, ahead, behind } = summary;
  return {
    ...context,
    local_head_sha: summary.localHeadSha,
    working_tree: summary.workingTree,
    has_upstream: summary.hasUpstream,
    staged,
    unstaged,
    untracked,
    conflicted,
    ahead,
    behind,
  };
}

/** Provides the git context that accompanies each prompt. */
export class PromptContextService {
  private readonly conversations = new Map<string, ConversationRead>();
  /**
   * Counts the invalidations of each conversation. It is separate from the cache because it must
   * outlive the deleted entry.
   */
  private readonly generations = new Map<string, number>();

  constructor(private readonly options: PromptContextServiceOptions) {}

  /** Loads the context for the next prompt in advance. */
  prefetch(conversationId: string, gitUpdatedAt?: string | null): void {
    const read = this.conversations.get(conversationId);
    if (read && gitUpdatedAt !== undefined) {
      // An undefined `gitUpdatedAt` means that the read is still running, while null means that
      // the record has no git update time. If "one" is known and "two" is passed, the record is
      // discarded and read again.
      const knownUpdatedAt =
        read.gitUpdatedAt === undefined ? read.requestedGitUpdatedAt : read.gitUpdatedAt;
      if (knownUpdatedAt !== gitUpdatedAt) this.invalidate(conversationId);
    }
    // The result is dropped, and errors are ignored, because the submission runs the build again
    // itself.
    this.buildForSubmit(conversationId, undefined, gitUpdatedAt).catch(() => {});
  }

  async buildForSubmit(
    conversationId: string,
    signal?: AbortSignal,
    gitUpdatedAt?: string | null,
  ): Promise<PromptContext | undefined> {
    let generation = this.generationOf(conversationId);
    let conversation = await withAbortSignal(
      () => this.readConversation(conversationId, gitUpdatedAt),
      signal,
    );
    // Repeats the read while invalidations keep arriving. After three repeats, the last record is
    // used as it is.
    for (let reads = 0; reads < MAX_SUPERSEDED_READS; reads += 1) {
      if (this.generationOf(conversationId) === generation) break;
      // Must be taken before the new read starts, or a change during that read would go unnoticed.
      generation = this.generationOf(conversationId);
      conversation = await withAbortSignal(() => this.readConversation(conversationId), signal);
    }
    signal?.throwIfAborted();

    const binding = getGitMetadata(conversation);
    if (!binding) return undefined;
    const { gitContextService } = this.options;
    // For a collaborator the checkout isn't queried, and the saved metadata is passed on marked as
    // cached.
    if (conversation?.access_role === 'collaborator') {
      return { git_prompt_context: cachedGitPromptContextFromMetadata(binding) };
    }
    const observed = await withAbortSignal(
      () => gitContextService.promptContext(binding, GIT_PROMPT_REFRESH_AWAIT_MS),
      signal,
    );
    // Uses the metadata returned with the observation instead of the saved one, so that the
    // binding and the state belong together.
    return {
      git_prompt_context: gitPromptContextFromMetadata(observed.git, observed.publishState),
      ...(observed.pullRequestContext && { pull_request_context: observed.pullRequestContext }),
    };
  }

  /** Discards the cached conversation. Must be called before and after each change to its git metadata. */
  invalidate = (conversationId: string): void => {
    this.conversations.delete(conversationId);
    // Deleting the entry affects later reads. The new number also reaches builds that are still
    // waiting for the old one.
    this.generations.set(conversationId, this.generationOf(conversationId) + 1);
  };

  private generationOf = (conversationId: string) => this.generations.get(conversationId) ?? 0;

  /**
   * Returns the conversation from the cache or the cloud service. Callers share the request, so none of them
   * can abort it.
   */
  private readConversation(
    conversationId: string,
    requestedGitUpdatedAt?: string | null,
  ): Promise<ConversationRecord | null> {
    const { getConversation, now = Date.now } = this.options;
    const readAt = now();
    // Drops every expired record, not just the requested one. A record aged 29,999 ms is kept, and
    // one aged 30,000 ms is removed.
    for (const [id, read] of this.conversations) {
      if (readAt - read.readAt >= PROMPT_CONTEXT_CONVERSATION_TTL_MS) this.conversations.delete(id);
    }
    const cachedConversation = this.conversations.get(conversationId);
    if (cachedConversation) return cachedConversation.value;

    const value = getConversation(conversationId);
    const read: ConversationRead = { readAt, value, requestedGitUpdatedAt };
    this.conversations.set(conversationId, read);
    // Callers still receive a failure through `value`. Handling it here as well keeps this second
    // promise from being reported as an unhandled rejection.
    value.then(
      (conversation) => {
        read.gitUpdatedAt = getGitMetadata(conversation)?.updated_at ?? null;
      },
      () => {
        // After an invalidation, the map may already hold a newer read, which the failure of this
        // one must not remove.
        if (this.conversations.get(conversationId) === read) {
          this.conversations.delete(conversationId);
        }
      },
    );
    return value;
  }
}
