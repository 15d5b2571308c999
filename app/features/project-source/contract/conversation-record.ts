import type { ModelSelection } from '../../../shared/model-selection';
import type { ConversationGitMetadata } from './git-context';
import type { PullRequestMetadata } from './pull-requests';

/** A checkout in which a conversation has worked before, and its pull request, if there is one. */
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

/** A conversation as returned by the cloud service, reduced to the fields that are needed to find its checkout. */
export interface ConversationRecord {
  readonly id?: string;
  readonly title?: string | null;
  readonly project_id?: string | null;
  readonly created_at?: string;
  readonly status?: string;
  readonly model_selection?: ModelSelection | null;
  /** "collaborator" if the conversation works on another person's computer. */
  readonly access_role?: string | null;
  readonly host_runtime?: {
    readonly location?: string | null;
    readonly device_id?: string | null;
    /** The conversation's folder on the computer on which the conversation runs. */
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

/** Changes to a conversation's metadata. Null removes a field; fields that aren't listed stay as they are. */
export interface ConversationMetadataPatch {
  metadata: {
    git?: ConversationGitMetadata;
    pull_request?: PullRequestMetadata | null;
    worktrees?: ConversationWorktrees;
  };
}
