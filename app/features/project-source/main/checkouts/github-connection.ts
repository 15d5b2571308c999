import type { GitHubCommands } from '../custody/github/github-commands';
import type { GitHubAccountStatus } from '../custody/github/github-integration';

/** The connected GitHub account. Without one, the user's own `gh` sign-in is used. */
export interface GitHubConnection {
  /** Returns a number that increases whenever the connection changes. */
  generation(): number;
  /** Returns a token that can read the repository, or null. */
  repositoryToken(fullName: string): Promise<string | null>;
  /**
   * Returns the environment variables with which git and `gh` can read from this address. If the connection has no
   * access to the address, returns `base`.
   */
  commandEnvironment(
    base: NodeJS.ProcessEnv,
    address: string,
    repositoryId?: string,
  ): Promise<NodeJS.ProcessEnv>;
}

/** Everything that is needed to create GitHub repositories and push to them. */
export interface GitHubAccess extends GitHubConnection {
  commands: GitHubCommands;
  account: Pick<
    GitHubAccountStatus,
    'appIdentity' | 'assertProjectCreationReady' | 'sourceProvider'
  >;
}

/** Checks whether the environment has a credential of the GitHub App. */
export const hasGitHubAppCredential = (env: NodeJS.ProcessEnv): boolean =>
  env.VOSTREL_GITHUB_MANAGED === '1';
