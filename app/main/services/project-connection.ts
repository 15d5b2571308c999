import { formatCommandLine } from '../../../base/common/quote-for-shell';
import { runGit } from '../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../base/node/github-repository-name';
import type { GetManagedGitConnection } from '../../features/project-source/main/custody/managed-connection';
import type { ProjectClient } from './project-client';
import type { ProjectRootServices } from './projects';

/** Explains how to give a project that is stored on GitHub the remote “origin”, which Vostrel needs. */
async function explainMissingOrigin(checkout: string): Promise<string> {
  const listing = await runGit(['remote', '--verbose'], checkout);
  const remotes = new Map(listing.split('\n').map((line) => line.split(/\s+/) as [string, string]));
  for (const [name, address] of remotes.has('origin') ? [] : remotes) {
    if (!parseGitHubRepositoryFullName(address ?? '')) continue;
    const command = formatCommandLine(['git', 'remote', 'rename', name, 'origin']);
    return `Vostrel only uses a repository on GitHub if its remote is named origin. To rename the remote, run ${command} in your project folder.`;
  }
  return 'This project has no repository on GitHub yet. Press “Sync GitHub” first.';
}

/** Creates a function that connects a checkout to Vostrel Git. It rejects for projects that are stored on GitHub. */
export const createProjectConnector =
  (
    services: ProjectRootServices & {
      managedGitConnection: GetManagedGitConnection;
      projectCalls: ProjectClient;
    },
  ) =>
  async (projectId: string, checkout: string) => {
    const source = await services.projectCalls.readProjectSource(projectId);
    if (source?.provider === 'github') throw new Error(await explainMissingOrigin(checkout));
    const isCurrent = () => services.projectRoots.isRegistered(checkout);
    return services.managedGitConnection(projectId, checkout, isCurrent);
  };
