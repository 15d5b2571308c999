import { toast } from '../kit';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { getProjectFoldersApi } from '../services/platform/main-process';
import {
  type LinkedProjectInputs,
  loadProjectAfterLinking,
  saveLinkedProject,
} from './linked-project';
import { acquireProjectCheckoutLock } from './project-checkout-lock';

/** Links a project to a folder, and shows whether that succeeded. */
async function linkFolder(
  project: Project,
  inputs: LinkedProjectInputs,
  folder?: string,
): Promise<Project | null> {
  const answer = await getProjectFoldersApi()?.linkProjectCheckout(project.id, folder);
  if (!answer?.success) {
    if (answer?.canceled) return null;
    toast.error(answer?.error || 'The folder could not be linked to this project.');
    return null;
  }
  const linkedProject = await loadProjectAfterLinking(project, answer.checkout);
  const isSavedOffline = await saveLinkedProject(linkedProject, inputs);
  toast.success(`Folder linked to ${project.name}.`);
  if (!isSavedOffline) {
    toast.warning(
      `The folder is linked, but ${project.name}'s offline copy could not be saved on this device.`,
    );
  }
  return linkedProject;
}

/**
 * Links a project to the folder on this computer that contains its files. Without `folder`, asks the user for it.
 * Returns the linked project, or null if the user has canceled or has been shown an error.
 */
export async function linkExistingFolder(
  project: Project,
  inputs: LinkedProjectInputs,
  folder?: string,
): Promise<Project | null> {
  const release = acquireProjectCheckoutLock();
  if (!release) return null;
  try {
    return await linkFolder(project, inputs, folder);
  } catch (error) {
    const fallback = 'The linked folder could not be verified. Refresh and try again.';
    toast.error(getFailureMessage(error, fallback));
    return null;
  } finally {
    release();
  }
}
