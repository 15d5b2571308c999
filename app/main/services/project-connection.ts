import type { GetManagedGitConnection } from '../../features/project-source/main/custody/managed-connection';
import type { ProjectClient } from './project-client';
import type { ProjectRootServices } from './projects';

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
    if (source?.provider === 'github') {
      throw new Error('This project has no repository on GitHub yet. Press “Sync GitHub” first.');
    }
    const isCurrent = () => services.projectRoots.isRegistered(checkout);
    return services.managedGitConnection(projectId, checkout, isCurrent);
  };
