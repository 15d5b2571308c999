import { forgeRemoteUrl } from '../../../base/common/forge-remote';
import { repositoryName } from '../projects/project-record';
import type { ProjectStore } from '../projects/project-store';

/** Where the project's pull requests are, in the words of host operations. */
export type ProjectSource =
  | { sourceStorageProvider: 'vostrel'; managedRemoteUrl: string }
  | { sourceStorageProvider: 'github'; authorizedRepository: string };

/** Null for a project that has no home yet. */
export const createProjectSources =
  (projects: Pick<ProjectStore, 'project'>, addressOfGitHost: () => Promise<string>) =>
  async (projectId: string): Promise<ProjectSource | null> => {
    const project = projects.project(projectId);
    if (project?.source_provider === 'github') {
      const authorizedRepository = repositoryName(project) ?? '';
      return { sourceStorageProvider: 'github', authorizedRepository };
    }
    if (project?.source_provider !== 'vostrel') return null;
    const managedRemoteUrl = forgeRemoteUrl(await addressOfGitHost(), projectId);
    return { sourceStorageProvider: 'vostrel', managedRemoteUrl };
  };
