/** A pull request, in the same form for GitHub and Vostrel Git. */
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
  /** The repository's owner and name, such as "octocat/hello". */
  repository?: string;
  /** The owner of the head branch, or "local" if unknown. */
  headOwner?: string;
  /** “unknown” if the pull request may lack the latest pushed commit. */
  headSync?: string;
}

interface PullRequestScope {
  repository: string;
  headOwner: string;
  branch: string;
}

/** The result of looking for the pull request of a branch. */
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
  /** A sentence for the user that explains why the pull request can't be merged. */
  reason?: string | null;
  pr?: PullRequestInfo | null;
}

/** What is stored about a pull request in its conversation's metadata. */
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

/** A pull request as it appears in lists. */
export interface RepositoryPullRequestSummary {
  number: number;
  url: string;
  urlAliases?: string[];
  title: string;
  state: string;
  updatedAt: string;
  author: string | null;
  authorEmail: string | null;
  avatarUrl: string | null;
}

/** Everything about one pull request except its files. */
export interface RepositoryPullRequestDetails {
  title: string;
  body: string;
  state: string;
  author: string;
  authorEmail: string | null;
  avatarUrl: string | null;
  additions: number;
  deletions: number;
  /** Null while the host is still checking whether the pull request can be merged. */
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
  /** The diff of the file; empty if it is too long to show. */
  patch: string;
}
