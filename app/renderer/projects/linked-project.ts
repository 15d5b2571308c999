import { succeeds } from '../../../base/common/succeeds';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Project } from '../services/cloud/projects/project';
import { saveOfflineProjectCopy } from '../services/session/offline-read-cache';

/** The projects that the window shows, and a function that updates one of them after it was linked to a folder. */
export interface LinkedProjectInputs {
  projects(): readonly Project[];
  onProjectUpdated(project: Project): void;
}

/**
 * Returns the project with the folder that was just linked to it. Prefers the cloud service's version of the project if
 * that already contains the folder.
 */
export async function loadProjectAfterLinking(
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
