import { cloudApi } from '../cloud/cloud-api';
import type { Project } from '../cloud/projects/project';
import { refreshProjectCheckout } from './refresh-project-checkout';

/**
 * Registers the project's folder again, and checks whether the cloud service has linked the project to the repository.
 * Returns the linked project, or null if it isn't linked or a request has failed.
 */
export async function reloadProjectIfLinkedToRepository(
  project: Project,
  projectPath: string,
  repositoryName: string,
): Promise<Project | null> {
  try {
    await refreshProjectCheckout(project.id, projectPath);
    const linked = await cloudApi.getProject(project.id, { fresh: true });
    const isSame = linked.repository_full_name?.toLowerCase() === repositoryName.toLowerCase();
    return isSame ? linked : null;
  } catch {
    return null;
  }
}
