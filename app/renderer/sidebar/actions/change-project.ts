import { cloudApi } from '../../services/cloud/cloud-api';
import type { Project } from '../../services/cloud/projects/project';
import { showAlert } from '../../services/show-alert';

/**
 * Changes the project's name or appearance. Returns the updated project, or null after an error, which is shown to the
 * user.
 */
export async function changeProject(
  { id }: Project,
  patch: Partial<Pick<Project, 'name' | 'gradient' | 'icon'>>,
): Promise<Project | null> {
  try {
    return await cloudApi.updateProject(id, patch);
  } catch (error) {
    console.error('Failed to change project:', error);
    showAlert(
      patch.name === undefined
        ? 'Failed to change project appearance. Please try again.'
        : 'Failed to rename this project. Please try again.',
    );
    return null;
  }
}
