/** A pull request as every place that keeps them reports it. */
export interface PullRequestInfo {
  number: number;
  url: string;
  urlAliases?: string[];
  /** "OPEN", "CLOSED" or "MERGED". */
  state: string;
  title?: string;
  draft?: boolean;
  baseBranch?: string;
  headBranch?: string;
  headSha?: string;
  /** Owner and name. */
  repository?: string;
  /** "local" where nobody is known. */
  headOwner?: string;
  /** Whether the head is known to be what was pushed, such as "in_sync" or "unknown". */
  headSync?: string;
}

interface PullRequestScope {
  repository: string;
  headOwner: string;
  branch: string;
}

/** Which pull request belongs to a branch. */
export interface PullRequestLookup {
  success: boolean;
  error?: string;
  provider?: 'github' | 'vostrel';
  pr?: PullRequestInfo | null;
  prs?: PullRequestInfo[];
  observation?: 'found' | 'multiple' | 'none';
  existing?: boolean;
  scope?: PullRequestScope;
}

export interface PullRequestMergeState {
  success: boolean;
  error?: string;
  canMerge?: boolean;
  /** A sentence for the user. */
  reason?: string | null;
  pr?: PullRequestInfo | null;
}

/** What a conversation remembers of its pull request. */
export interface PullRequestMetadata {
  number: number;
  url: string;
  url_aliases?: string[];
  state: string;
  branch?: string;
  base_branch?: string;
  head_sha?: string;
  updated_at: string;
}

/** A pull request as lists show it. */
export interface RepositoryPullRequestSummary {
  number: number;
  url: string;
  urlAliases?: string[];
  title: string;
  /** "merged", or as its host says it. */
  state: string;
  updatedAt: string;
  author: string | null;
  /** Null where their host keeps it to itself. */
  authorEmail: string | null;
  avatarUrl: string | null;
}

/** All that is said of one pull request, but for its files. */
export interface RepositoryPullRequestDetails {
  title: string;
  body: string;
  state: string;
  author: string;
  authorEmail: string | null;
  avatarUrl: string | null;
  additions: number;
  deletions: number;
  /** Null while its host does not know. */
  mergeable: boolean | null;
  mergeableState: string | null;
  baseBranch: string | null;
  headBranch: string | null;
  headSha: string | null;
  fileCount: number;
}

export interface RepositoryPullRequestFile {
  path: string;
  status: 'added' | 'deleted' | 'modified';
  additions: number;
  deletions: number;
  /** Empty where the lines are too many to be shown. */
  patch: string;
}
