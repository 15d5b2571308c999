import type { AccessNotifier } from '../access-notifier';
import { type CloudContext, CloudError } from '../service-module';
import type { ProjectStore } from '../projects/project-store';
import type { RepositoryStore } from './repositories';

export interface HostedProjectServices {
  context: Pick<CloudContext, 'projectRole'>;
  projects: ProjectStore;
  access: AccessNotifier;
  repositories: RepositoryStore;
}

/** Which projects are kept here, and for whom. */
export function createRepositoryOpener(services: HostedProjectServices) {
  const { context, projects, access, repositories } = services;

  /** Projects that had no home have one with their first repository. */
  function settle(projectId: string): void {
    if (projects.project(projectId)?.source_provider !== null) return;
    projects.update(projectId, { source_provider: 'vostrel' });
    for (const member of projects.members(projectId)) {
      access.project(member.account_id, projectId, 'granted');
    }
  }

  /** Makes the project's repository where it has none yet; only its owner may. */
  return async function openRepository(userId: string, projectId: string): Promise<void> {
    const project = projects.project(projectId);
    const role = context.projectRole(userId, projectId);
    if (!project || !role) throw new CloudError(404, 'project_not_found', 'Project not found.');
    // It has files of his that no commit of the project has.
    if (role !== 'owner') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    if (project.source_provider === 'github') {
      throw new CloudError(400, 'forge_token_project_is_linked', 'This project is kept on GitHub.');
    }
    try {
      await repositories.prepare(projectId, project.name);
    } catch (error) {
      console.error('[git-host] a repository could not be made', error);
      const message = 'The repository for this project could not be made.';
      throw new CloudError(503, 'forge_repository_failed', message, true);
    }
    settle(projectId);
  };
}
