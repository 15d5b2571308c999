import type { SourceStorageProvider } from '../../../contract/custody';
import type {
  GitHubIntegrationStatus,
  GitHubMethod,
  GitHubSourceStatus,
} from '../../../contract/github';
import type { GitIdentity } from '../../publishing/commit';

/**
 * The purpose for which a command needs GitHub access. For "identity", it needs only the name and email address of the
 * commit author, and no token. For "setup", the repository doesn't exist yet. For "link", it needs access to a single
 * repository, which is specified by its ID.
 */
export type GitHubCommandPurpose = 'write' | 'read' | 'identity' | 'setup' | 'link';

export interface GitHubCredentialScope {
  /** The checkout's folder. */
  cwd?: string;
  /** By default "write". */
  purpose?: GitHubCommandPurpose;
  /** The repository's full name, if the command only accesses one. */
  repository?: string;
  repositoryId?: string;
}

export interface GitHubCommandCredential {
  /** Null if git and `gh` should use the user's own sign-in. */
  token: string | null;
  /** Whether the credential belongs to the GitHub App, and was issued through the cloud service. */
  managed?: boolean;
  identity?: GitIdentity;
  repository?: { id: string; fullName: string };
}

export interface GitHubAccount {
  login: string;
  accountId: number;
}

/** Provides the credentials for git and `gh`. */
export interface GitHubCredentialSource {
  /**
   * Returns a number that increases whenever the connection changes. Operations that began when the number was lower
   * must not continue.
   */
  generation(): number;
  /**
   * Returns the credential for a command, without a token if nobody is signed in. Errors have a message for the user.
   */
  commandCredential(scope?: GitHubCredentialScope): Promise<GitHubCommandCredential>;
  /** Returns the GitHub App's token for reading this repository, or null while the GitHub App isn't connected. */
  repositoryLookupToken(fullName: string): Promise<string | null>;
}

/**
 * Provides information about the user's GitHub account, and whether new projects are stored on GitHub or on Vostrel
 * Git.
 */
export interface GitHubAccountStatus {
  /**
   * Returns the App's GitHub account, or null while the App isn't connected. Throws if it has to be connected again.
   */
  appIdentity(): Promise<GitHubAccount | null>;
  /**
   * Throws an error if no repository can be created for a new project. The error has a message for the user, and often
   * a code.
   */
  assertProjectCreationReady(): Promise<void>;
  /** Returns where the account stores the code of new projects by default. Reads this setting from this computer. */
  sourceProvider(): Promise<SourceStorageProvider>;
  sourceStatus(): Promise<GitHubSourceStatus>;
  status(): Promise<GitHubIntegrationStatus>;
}

/** The signed-in account's connection to GitHub. */
export interface GitHubIntegration extends GitHubCredentialSource, GitHubAccountStatus {
  /**
   * Reads the default git host for new projects from the cloud service, because the user may have changed it on another
   * computer.
   */
  syncSourceProvider(): Promise<SourceStorageProvider>;
  selectSourceProvider(provider: unknown): Promise<void>;
  select(method: unknown): Promise<GitHubIntegrationStatus & { selected: GitHubMethod }>;
  connect(): Promise<GitHubIntegrationStatus>;
  connectPat(token: unknown): Promise<GitHubIntegrationStatus>;
  createPat(): Promise<void>;
  disconnect(method?: unknown): Promise<GitHubIntegrationStatus>;
  /**
   * Cancels an attempt to connect or disconnect the GitHub App. Doesn't cancel a disconnection whose request has
   * already been sent.
   */
  cancel(): void;
  manageRepositories(): Promise<void>;
}
