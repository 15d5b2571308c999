import type { ProviderRecord } from './provider-answer';
import type { SeenPullRequest } from './pull-request-records';
import type {
  CreatedPullRequest,
  CreatePullRequest,
  ListPullRequests,
  UpdatePullRequest,
} from './repository-adapter';

/** An address for git, and the environment that signs in there. */
export interface RepositoryTransport {
  url: string;
  env: NodeJS.ProcessEnv;
}

/** A pull request as GitHub's own program describes it, whichever host it lies on. */
export interface ReviewedPullRequest extends ProviderRecord {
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

/**
 * The repository of one checkout, with credentials that the cloud service gives for a short time.
 * Pull requests come as their host answers them, where nothing else is said.
 */
export interface RepositoryClient {
  /** Owner and name on GitHub. */
  readonly repository: string;
  readonly canonicalUrl: string;
  createPullRequest(input: CreatePullRequest): Promise<CreatedPullRequest>;
  /** Only for the repository's owner, like the next. */
  updatePullRequest(input: UpdatePullRequest): Promise<object>;
  setPullRequestDraft(input: { pr_number: number; draft: boolean }): Promise<object>;
  read(number: number): Promise<SeenPullRequest>;
  raw(number: number): Promise<ProviderRecord>;
  files(number: number): Promise<{ items: unknown[]; truncated: boolean }>;
  /** Writes the comment of Vostrel's own review, or replaces the earlier one. */
  findings(number: number, body: string, commentId?: number): Promise<unknown>;
  /** All of them when no state is given, but no more than 100 without a limit. */
  list(filter?: ListPullRequests): Promise<ProviderRecord[]>;
  comments(number: number): Promise<{ id: number; body: string }[]>;
  /** The account on GitHub. */
  profile(): Promise<unknown>;
  viewPullRequest(number: number): Promise<ReviewedPullRequest>;
  listPullRequests(filter?: ListPullRequests): Promise<ReviewedPullRequest[]>;
  /** Absent: "squash", which is the only one. */
  mergePullRequest(number: number, expectedHead: string, method?: string): Promise<object>;
  managedTransport(url: string, env?: NodeJS.ProcessEnv): Promise<RepositoryTransport>;
  environment(env?: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv>;
  close(): Promise<void>;
}
