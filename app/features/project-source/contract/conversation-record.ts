import type { ModelSelection } from '../../../shared/model-selection';
import type { ConversationGitMetadata } from './git-context';
import type { PullRequestMetadata } from './pull-requests';

/** A conversation as the cloud service answers it, with the fields that its checkout matters to. */
export interface ConversationRecord {
  readonly id?: string;
  readonly title?: string | null;
  readonly project_id?: string | null;
  readonly model_selection?: ModelSelection | null;
  /** "collaborator" when the work lies on somebody else's computer. */
  readonly access_role?: string | null;
  readonly host_runtime?: { readonly location?: string | null } | null;
  readonly metadata?: {
    readonly git?: ConversationGitMetadata | null;
    readonly pull_request?: PullRequestMetadata | null;
    readonly [field: string]: unknown;
  } | null;
  readonly [field: string]: unknown;
}

/** What changes in a conversation's metadata; null takes a field away, all others stay. */
export interface ConversationMetadataPatch {
  metadata: {
    git?: ConversationGitMetadata;
    pull_request?: PullRequestMetadata | null;
  };
}
