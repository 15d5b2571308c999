import type { ModelSelection } from '../../../shared/model-selection';
import type { ConversationGitMetadata } from './git-context';
import type { PullRequestMetadata } from './pull-requests';

/** A checkout in which a conversation has worked before, and the pull request that came of it. */
export interface ConversationWorktreeItem {
  id: string;
  path: string;
  repo_root: string;
  branch: string;
  base_branch: string | null;
  /** A short label. */
  context: string;
  created_at: string;
  pull_request?: PullRequestMetadata;
}

export interface ConversationWorktrees {
  selected_id: string | null;
  items: ConversationWorktreeItem[];
}

/** A conversation as the cloud service answers it, with the fields that its checkout matters to. */
export interface ConversationRecord {
  readonly id?: string;
  readonly title?: string | null;
  readonly project_id?: string | null;
  readonly created_at?: string;
  /** "archived" for one that is put away. */
  readonly status?: string;
  readonly model_selection?: ModelSelection | null;
  /** "collaborator" when the work lies on somebody else's computer. */
  readonly access_role?: string | null;
  readonly host_runtime?: {
    readonly location?: string | null;
    readonly device_id?: string | null;
    /** The folder that the cloud service knows on the computer that the conversation works on. */
    readonly workspace_path?: string | null;
  } | null;
  readonly metadata?: {
    readonly git?: ConversationGitMetadata | null;
    readonly pull_request?: PullRequestMetadata | null;
    readonly worktrees?: ConversationWorktrees | null;
    readonly [field: string]: unknown;
  } | null;
  readonly [field: string]: unknown;
}

/** What changes in a conversation's metadata; null takes a field away, all others stay. */
export interface ConversationMetadataPatch {
  metadata: {
    git?: ConversationGitMetadata;
    pull_request?: PullRequestMetadata | null;
    worktrees?: ConversationWorktrees;
  };
}
