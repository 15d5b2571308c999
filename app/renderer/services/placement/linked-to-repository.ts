import { cloudApi } from '../cloud/cloud-api';
import type { Project } from '../cloud/projects/project';
import { refreshProjectCheckout } from './refresh-project-checkout';

/** The project as the service knows it once its folder has this repository; null while it does not. */
export async function linkedToRepository(
  project: Project,
  path: string,
  repository: string,
): Promise<Project | null> {
  try {
    await refreshProjectCheckout(project.id, path);
    const linked = await cloudApi.getProject(project.id, { fresh: true });
    const isSame = linked.repository_full_name?.toLowerCase() === repository.toLowerCase();
    return isSame ? linked : null;
  } catch {
    return null;
  }
}
