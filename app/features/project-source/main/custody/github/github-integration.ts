import type { SourceStorageProvider } from '../../../contract/custody';
import type {
  GitHubIntegrationStatus,
  GitHubMethod,
  GitHubSourceStatus,
} from '../../../contract/github';
import type { GitIdentity } from '../../publishing/commit';

/**
 * What a command is about to do on GitHub. "identity" needs no token, only whose commits they are;
 * "setup" comes before there is a repository; "link" is bound to one repository by its id.
 */
export type GitHubCommandPurpose = 'write' | 'read' | 'identity' | 'setup' | 'link';

export interface GitHubCredentialScope {
  /** The checkout's folder. */
  cwd?: string;
  /** Absent: "write". */
  purpose?: GitHubCommandPurpose;
  /** The full name, when the command reaches exactly one. */
  repository?: string;
  repositoryId?: string;
}

export interface GitHubCommandCredential {
  /** Null: git and `gh` use what the user has signed in. */
  token: string | null;
  /** It comes from the GitHub App, by way of the cloud service. */
  managed?: boolean;
  identity?: GitIdentity;
  repository?: { id: string; fullName: string };
}

export interface GitHubAccount {
  login: string;
  accountId: number;
}

/** Gives git and `gh` their credentials. */
export interface GitHubCredentialSource {
  /** Moves whenever the connection changes: what was begun before must not go on as another. */
  generation(): number;
  /** Without a signed-in account there is no token. Its failures carry a sentence for the user. */
  commandCredential(scope?: GitHubCredentialScope): Promise<GitHubCommandCredential>;
  /** Reads this repository with the App's rights; null while the App is not connected. */
  repositoryLookupToken(fullName: string): Promise<string | null>;
}

/** Says who the account is on GitHub, and where it keeps new projects. */
export interface GitHubAccountStatus {
  /** The App's account; null while it is not connected. Fails when it was, and has to be again. */
  appIdentity(): Promise<GitHubAccount | null>;
  /** Fails with a sentence, and often a code, while a new project can get no repository. */
  assertProjectCreationReady(): Promise<void>;
  /** The choice as this computer knows it. */
  sourceProvider(): Promise<SourceStorageProvider>;
  sourceStatus(): Promise<GitHubSourceStatus>;
  status(): Promise<GitHubIntegrationStatus>;
}

/** The signed-in account's connection to GitHub. */
export interface GitHubIntegration extends GitHubCredentialSource, GitHubAccountStatus {
  /** Asks the cloud service for the choice, which may have been made on another computer. */
  syncSourceProvider(): Promise<SourceStorageProvider>;
  selectSourceProvider(provider: unknown): Promise<void>;
  select(method: unknown): Promise<GitHubIntegrationStatus & { selected: GitHubMethod }>;
  connect(): Promise<GitHubIntegrationStatus>;
  connectPat(token: unknown): Promise<GitHubIntegrationStatus>;
  createPat(): Promise<void>;
  disconnect(method?: unknown): Promise<GitHubIntegrationStatus>;
  /** Ends a connect that waits, and a disconnect that can still be taken back. */
  cancel(): void;
  manageRepositories(): Promise<void>;
}
