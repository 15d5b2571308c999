import type {
  GitPromptContext,
  PromptContext,
  PromptDiagnosticRecord,
  PullRequestPromptContext,
} from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import { withAbortSignal } from '../../../../base/common/deadline';
import type { ConversationGitMetadata } from '../../../features/project-source/contract/git-context';

type ConversationRecord = Record<string, unknown>;

/** What was seen of a checkout, in short. */
export interface GitPromptSummary {
  freshness: 'fresh' | 'stale' | 'unavailable';
  cache_key?: string | null;
  observed_at?: string | null;
  stale_after?: string | null;
  expires_at?: string | null;
  updated_at: string;
  refresh_in_progress: boolean;
  diagnostics?: PromptDiagnosticRecord[] | null;
  local_head_sha?: string | null;
  working_tree?: 'clean' | 'dirty';
  staged?: number;
  unstaged?: number;
  untracked?: number;
  conflicted?: number;
  has_upstream?: boolean;
  ahead?: number;
  behind?: number;
}

export interface ObservedPromptContext {
  binding: ConversationGitMetadata;
  summary: GitPromptSummary;
  pullRequest?: PullRequestPromptContext;
}

/** Looks at checkouts, and answers within the given time with what it has. */
export interface GitPromptContextSource {
  promptContext(binding: ConversationGitMetadata, awaitMs: number): Promise<ObservedPromptContext>;
}

export interface PromptContextServiceOptions {
  getConversation: (conversationId: string) => Promise<ConversationRecord | null>;
  /** Absent while nothing looks at checkouts: prompts then carry what is stored. */
  gitContextService?: GitPromptContextSource;
  now?: () => number;
}

interface ConversationRead {
  readAt: number;
  value: Promise<ConversationRecord | null>;
  /** What the first caller knew of the binding. */
  requestedGitUpdatedAt?: string | null;
  /** What the record says, once it is there. */
  gitUpdatedAt?: string | null;
}

const PROMPT_CONTEXT_CONVERSATION_TTL_MS = 30_000;
const MAX_SUPERSEDED_READS = 3;
const GIT_PROMPT_REFRESH_AWAIT_MS = 250;

const bindingOf = (conversation: ConversationRecord | null): ConversationGitMetadata | null =>
  (conversation?.metadata as { git?: ConversationGitMetadata } | null)?.git ?? null;

const bindingFields = (binding: ConversationGitMetadata) => ({
  schema_version: 1,
  advisory: true,
  mode: binding.mode,
  branch: binding.branch,
  base_branch: binding.base_branch ?? null,
  resolved_project_path: binding.resolved_project_path,
  repo_root: binding.repo_root,
  worktree_path: binding.worktree_path ?? null,
});

export const cachedGitPromptContextFromMetadata = (
  binding: ConversationGitMetadata,
): GitPromptContext => ({
  ...bindingFields(binding),
  freshness: 'cached',
  refresh_in_progress: false,
  updated_at: binding.updated_at,
});

export function gitPromptContextFromMetadata(
  binding: ConversationGitMetadata,
  summary: GitPromptSummary,
): GitPromptContext {
  const { freshness } = summary;
  const context: GitPromptContext = {
    ...bindingFields(binding),
    freshness,
    cache_key: summary.cache_key ?? null,
    observed_at: summary.observed_at ?? null,
    stale_after: summary.stale_after ?? null,
    expires_at: summary.expires_at ?? null,
    refresh_in_progress: summary.refresh_in_progress,
    diagnostics: summary.diagnostics ?? null,
    updated_at: summary.updated_at,
  };
  if (freshness === 'unavailable') return context;
  const { local_head_sha, working_tree, staged, unstaged, untracked, conflicted } = summary;
  const { has_upstream, ahead, behind } = summary;
  return {
    ...context,
    ...{ local_head_sha, working_tree, staged, unstaged, untracked, conflicted },
    ...{ has_upstream, ahead, behind },
  };
}

/** What a prompt says of its conversation's checkout; read ahead where the window asks for it. */
export class PromptContextService {
  private readonly conversations = new Map<string, ConversationRead>();
  private readonly generations = new Map<string, number>();

  constructor(private readonly options: PromptContextServiceOptions) {}

  /** Warms what the next prompt needs. */
  prefetch(conversationId: string, gitUpdatedAt?: string | null): void {
    const read = this.conversations.get(conversationId);
    if (read && gitUpdatedAt !== undefined) {
      const known =
        read.gitUpdatedAt === undefined ? read.requestedGitUpdatedAt : read.gitUpdatedAt;
      if (known !== gitUpdatedAt) this.invalidate(conversationId);
    }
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
    // The binding was written anew while its old form was read.
    for (let reads = 0; reads < MAX_SUPERSEDED_READS; reads += 1) {
      if (this.generationOf(conversationId) === generation) break;
      generation = this.generationOf(conversationId);
      conversation = await withAbortSignal(() => this.readConversation(conversationId), signal);
    }
    signal?.throwIfAborted();

    const binding = bindingOf(conversation);
    if (!binding) return undefined;
    const { gitContextService } = this.options;
    // A collaborator's checkout lies on somebody else's computer.
    if (!gitContextService || conversation?.access_role === 'collaborator') {
      return { git_prompt_context: cachedGitPromptContextFromMetadata(binding) };
    }
    const observed = await withAbortSignal(
      () => gitContextService.promptContext(binding, GIT_PROMPT_REFRESH_AWAIT_MS),
      signal,
    );
    return {
      git_prompt_context: gitPromptContextFromMetadata(observed.binding, observed.summary),
      ...(observed.pullRequest && { pull_request_context: observed.pullRequest }),
    };
  }

  /** Before and after each change of the conversation's binding. */
  invalidate = (conversationId: string): void => {
    this.conversations.delete(conversationId);
    this.generations.set(conversationId, this.generationOf(conversationId) + 1);
  };

  private generationOf = (conversationId: string) => this.generations.get(conversationId) ?? 0;

  /** All callers share the read, so none of them can cancel it. */
  private readConversation(
    conversationId: string,
    requestedGitUpdatedAt?: string | null,
  ): Promise<ConversationRecord | null> {
    const { getConversation, now = Date.now } = this.options;
    const readAt = now();
    for (const [id, read] of this.conversations) {
      if (readAt - read.readAt >= PROMPT_CONTEXT_CONVERSATION_TTL_MS) this.conversations.delete(id);
    }
    const before = this.conversations.get(conversationId);
    if (before) return before.value;

    const value = getConversation(conversationId);
    const read: ConversationRead = { readAt, value, requestedGitUpdatedAt };
    this.conversations.set(conversationId, read);
    value.then(
      (conversation) => {
        read.gitUpdatedAt = bindingOf(conversation)?.updated_at ?? null;
      },
      () => {
        if (this.conversations.get(conversationId) === read) {
          this.conversations.delete(conversationId);
        }
      },
    );
    return value;
  }
}
