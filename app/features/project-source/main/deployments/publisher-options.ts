import type { SourceStorageProvider } from '../../contract/custody';
import type { GitHubCommands } from '../custody/github/github-commands';
import type { GetManagedGitConnection } from '../custody/managed-connection';
import type { GitHubRepositoryTarget } from '../github-sync/created-repository-record';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import type { InstallationOptions } from './github-installation';

/** The services and settings that publishing needs, for the user as well as for agents. */
export interface DeploymentPublisherOptions extends InstallationOptions {
  isProjectRootRegistered: (path: string) => boolean;
  getDeviceId: () => string;
  /** Returns the git host that the user has chosen for new projects. */
  getSourceStorageProvider: () => Promise<SourceStorageProvider>;
  getManagedGitConnection: GetManagedGitConnection;
  commands: GitHubCommands;
  pullRequests: Pick<PullRequestService, 'findMerged'>;
  /** Tells the cloud service which repository was created for the project. */
  registerRepository: (
    project: { id: string; name: string; path: string },
    repository: GitHubRepositoryTarget,
    assertCurrent: () => void,
  ) => Promise<void>;
}
