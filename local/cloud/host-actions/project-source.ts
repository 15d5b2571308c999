import { forgeRemoteUrl } from '../../../base/common/vostrel-git-addresses';
import { repositoryName } from '../projects/project-record';
import type { ProjectStore } from '../projects/project-store';

/** The git host that stores a project's repository. */
export type ProjectSource =
  | { sourceStorageProvider: 'vostrel'; managedRemoteUrl: string }
  | { sourceStorageProvider: 'github'; authorizedRepository: string };

export interface ProjectSources {
  isOnGitHub: (projectId: string) => boolean;
  /** Returns the git host of a project, or null if it has none yet. */
  sourceOf: (projectId: string) => Promise<ProjectSource | null>;
}

export const createProjectSources = (
  projects: Pick<ProjectStore, 'project'>,
  addressOfGitHost: () => Promise<string>,
): ProjectSources => ({
  isOnGitHub: (projectId) => projects.project(projectId)?.source_provider === 'github',
  async sourceOf(projectId) {
    const project = projects.project(projectId);
    if (project?.source_provider === 'github') {
      const authorizedRepository = repositoryName(project) ?? '';
      return { sourceStorageProvider: 'github', authorizedRepository };
    }
    if (project?.source_provider !== 'vostrel') return null;
    const managedRemoteUrl = forgeRemoteUrl(await addressOfGitHost(), projectId);
    return { sourceStorageProvider: 'vostrel', managedRemoteUrl };
  },
});
