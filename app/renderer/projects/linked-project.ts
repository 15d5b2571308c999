import { succeeds } from '../../../base/common/succeeds';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Project } from '../services/cloud/projects/project';
import { saveOfflineProjectCopy } from '../services/session/offline-read-cache';

/** Functions that read and update the projects in the window. */
export interface LinkedProjectInputs {
  projects(): readonly Project[];
  onProjectUpdated(project: Project): void;
}

/**
 * Returns the project with the folder that was just linked to it. Uses the cloud service's version of the project,
 * unless the service doesn't know the folder yet.
 */
export async function readLinkedProject(
  project: Project,
  checkout: { id?: string; _id?: string; local_path: string },
): Promise<Project> {
  const linkedProject: Project = {
    ...project,
    path: checkout.local_path,
    checkout_binding_id: checkout.id ?? checkout._id ?? null,
    can_link_existing_folder: false,
    can_download_project: false,
  };
  const cloudProject = await cloudApi.getProject(project.id, { fresh: true }).catch(() => null);
  const isUpToDate =
    cloudProject?.id === project.id &&
    cloudProject.checkout_binding_id === linkedProject.checkout_binding_id;
  return isUpToDate ? cloudProject : linkedProject;
}

/** Updates the project in the window and in its offline copy. Returns false if the copy could not be saved. */
export async function saveLinkedProject(
  project: Project,
  { projects, onProjectUpdated }: LinkedProjectInputs,
): Promise<boolean> {
  onProjectUpdated(project);
  return succeeds(saveOfflineProjectCopy(project, projects()));
}
