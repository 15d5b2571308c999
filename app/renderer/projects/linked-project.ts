import { succeeds } from '../../../base/common/succeeds';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Project } from '../services/cloud/projects/project';
import { saveOfflineProjectCopy } from '../services/session/offline-read-cache';

/** What joining a folder to a project changes in the window. */
export interface LinkedProjectInputs {
  projects(): readonly Project[];
  onProjectUpdated(project: Project): void;
}

/** The project with its new folder, as the service knows it if it does by now. */
export async function readLinkedProject(
  project: Project,
  checkout: { id?: string; _id?: string; local_path: string },
): Promise<Project> {
  const linked: Project = {
    ...project,
    path: checkout.local_path,
    checkout_binding_id: checkout.id ?? checkout._id ?? null,
    can_link_existing_folder: false,
    can_download_project: false,
  };
  const read = await cloudApi.getProject(project.id, { fresh: true }).catch(() => null);
  const isLinked =
    read?.id === linked.id && read.checkout_binding_id === linked.checkout_binding_id;
  return isLinked ? read : linked;
}

/** False when this computer would not know the project without the service. */
export async function keepLinkedProject(
  project: Project,
  { projects, onProjectUpdated }: LinkedProjectInputs,
): Promise<boolean> {
  onProjectUpdated(project);
  return succeeds(saveOfflineProjectCopy(project, projects()));
}
