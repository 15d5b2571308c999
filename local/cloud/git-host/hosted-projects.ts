import type { AccessChangeNotifier } from '../access-notifier';
import type { ProjectStore } from '../projects/project-store';
import { type CloudContext, CloudError } from '../service-module';
import type { RepositoryStore } from './repositories';

export interface HostedProjectServices {
  context: Pick<CloudContext, 'projectRole'>;
  projects: ProjectStore;
  access: AccessChangeNotifier;
  repositories: RepositoryStore;
}

/** Opens the repositories of projects that Vostrel Git hosts. */
export function createHostedRepositoryProvisioner(services: HostedProjectServices) {
  const { context, projects, access, repositories } = services;

  /** Makes Vostrel Git the git host of a project that had none. */
  function becomeGitHost(projectId: string): void {
    if (projects.project(projectId)?.source_provider !== null) return;
    projects.update(projectId, { source_provider: 'vostrel' });
    for (const member of projects.members(projectId)) {
      access.project(member.account_id, projectId, 'granted');
    }
  }

  /** Creates the project's repository if it does not exist yet. Only the project's owner may do this. */
  return async function openRepository(userId: string, projectId: string): Promise<void> {
    const project = projects.project(projectId);
    const role = context.projectRole(userId, projectId);
    if (!project || !role) throw new CloudError(404, 'project_not_found', 'Project not found.');
    // Members can't access the repository, because it also contains backups of the owner's uncommitted files.
    if (role !== 'owner') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    if (project.source_provider === 'github') {
      throw new CloudError(
        400,
        'forge_token_project_is_linked',
        'This project is stored on GitHub, not on the git server Vostrel Git.',
      );
    }
    try {
      await repositories.prepare(projectId, project.name);
    } catch (error) {
      console.error('[git-host] a repository could not be created', error);
      const message = 'The git server Vostrel Git could not create a repository for this project.';
      throw new CloudError(503, 'forge_repository_failed', message, true);
    }
    becomeGitHost(projectId);
  };
}
