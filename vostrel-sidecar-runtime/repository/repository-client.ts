import type { FetchedPullRequest } from './pull-request-records';
import type {
  CreatedPullRequest,
  CreatePullRequest,
  ListPullRequests,
  UpdatePullRequest,
} from './repository-adapter';
import type { ProviderRecord } from './response-validation';

/** A URL for git, with the environment variables that let git sign in there. */
export interface GitUrlAndEnvironment {
  url: string;
  env: NodeJS.ProcessEnv;
}

/** A pull request on any git host, with the same property names as in the output of `gh`. */
export interface GitHubCliPullRequest extends ProviderRecord {
  url: unknown;
  state: string;
  isDraft: boolean;
  baseRefName: unknown;
  headRefName: unknown;
  headRefOid: unknown;
  headRepository: { nameWithOwner: string };
  headRepositoryOwner: { login: string };
  mergeable: 'MERGEABLE' | 'CONFLICTING' | 'UNKNOWN';
  mergeStateStatus: string;
}

/** Gives access to the repository of a checkout, with short-lived credentials from the cloud service. */
export interface RepositoryClient {
  /** The repository's name, such as "owner/name". */
  readonly repository: string;
  readonly canonicalUrl: string;
  createPullRequest(input: CreatePullRequest): Promise<CreatedPullRequest>;
  /** In a shared project, only the user who has shared it with the others may change pull requests. */
  updatePullRequest(input: UpdatePullRequest): Promise<object>;
  setPullRequestDraft(input: { pr_number: number; draft: boolean }): Promise<object>;
  read(number: number): Promise<FetchedPullRequest>;
  raw(number: number): Promise<ProviderRecord>;
  files(number: number): Promise<{ items: unknown[]; truncated: boolean }>;
  /** Posts a comment with the findings of Vostrel's code review, or replaces the earlier one. */
  findings(number: number, body: string, commentId?: number): Promise<unknown>;
  /** Returns at most 100 pull requests in any state, unless the filter contains another limit or state. */
  list(filter?: ListPullRequests): Promise<ProviderRecord[]>;
  comments(number: number): Promise<{ id: number; body: string }[]>;
  /** Returns the profile of the GitHub account. */
  profile(): Promise<unknown>;
  viewPullRequest(number: number): Promise<GitHubCliPullRequest>;
  listPullRequests(filter?: ListPullRequests): Promise<GitHubCliPullRequest[]>;
  /** Merges a pull request. The only supported `method` is "squash", which is also the default. */
  mergePullRequest(number: number, expectedHead: string, method?: string): Promise<object>;
  managedTransport(url: string, env?: NodeJS.ProcessEnv): Promise<GitUrlAndEnvironment>;
  environment(env?: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv>;
  close(): Promise<void>;
}
