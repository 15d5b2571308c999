import type { SourceStorageProvider } from '../../contract/custody';
import type { GitHubCommands } from '../custody/github/github-commands';
import type { GetManagedGitConnection } from '../custody/managed-connection';
import type { GitHubRepositoryTarget } from '../github-sync/creation-receipt';
import type { PullRequests } from '../workspace/observation/pull-requests';
import type { InstallationOptions } from './github-installation';

/** What publishing works with, for whomever it does so. */
export interface DeploymentPublisherOptions extends InstallationOptions {
  isProjectRootRegistered: (path: string) => boolean;
  /** The paths of projects are this computer's folders. */
  getDeviceId: () => string;
  /** The user's choice for new projects. */
  getSourceStorageProvider: () => Promise<SourceStorageProvider>;
  getManagedGitConnection: GetManagedGitConnection;
  commands: GitHubCommands;
  pullRequests: Pick<PullRequests, 'findMerged'>;
  /** Tells the cloud service of a repository that the project has not known. */
  registerRepository: (
    project: { id: string; name: string; path: string },
    repository: GitHubRepositoryTarget,
    assertCurrent: () => void,
  ) => Promise<void>;
}
