import type { GitHubCommands } from '../custody/github/github-commands';
import type { GitHubAccountStatus } from '../custody/github/github-integration';

/** A connected GitHub account; without one, the user's own sign-in of `gh` serves. */
export interface GitHubConnection {
  /** Moves whenever the connection changes. */
  generation(): number;
  /** A token that can read the repository, or null. */
  repositoryToken(fullName: string): Promise<string | null>;
  /**
   * The environment in which git and `gh` read from this address; the base one when the connection
   * does not cover it. Its failures carry a sentence for the user and a code.
   */
  commandEnvironment(
    base: NodeJS.ProcessEnv,
    address: string,
    repositoryId?: string,
  ): Promise<NodeJS.ProcessEnv>;
}

/** What repositories are made and written with. */
export interface GitHubAccess extends GitHubConnection {
  commands: GitHubCommands;
  account: Pick<
    GitHubAccountStatus,
    'appIdentity' | 'assertProjectCreationReady' | 'sourceProvider'
  >;
}

/** The environment carries the connection's own credential. */
export const isManaged = (env: NodeJS.ProcessEnv): boolean => env.VOSTREL_GITHUB_MANAGED === '1';
