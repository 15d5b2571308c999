import type { CreatedPullRequest, CreatePullRequest } from './managed-repository';
import type { ProviderRecord } from './provider-answer';

/** An address for git, and the environment that signs in there. */
export interface RepositoryTransport {
  url: string;
  env: NodeJS.ProcessEnv;
}

/**
 * The repository of one checkout, with credentials that the cloud service gives for a short time.
 * Pull requests come as their host answers them.
 */
export interface RepositoryClient {
  list(filter: {
    head?: string;
    base?: string;
    state?: string;
    limit?: number;
  }): Promise<ProviderRecord[]>;
  raw(number: number): Promise<ProviderRecord>;
  createPullRequest(input: CreatePullRequest): Promise<CreatedPullRequest>;
  updatePullRequest(input: { pr_number: number; title?: string; body?: string }): Promise<object>;
  mergePullRequest(number: number, expectedHead: string, method: string): Promise<object>;
  managedTransport(url: string, env: NodeJS.ProcessEnv): Promise<RepositoryTransport>;
  close(): Promise<void>;
}
