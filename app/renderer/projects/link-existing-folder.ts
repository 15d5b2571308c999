import { toast } from '../kit';
import { failureText } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { projectFolders } from '../services/platform/main-process';
import { keepLinkedProject, type LinkedProjectInputs, readLinkedProject } from './linked-project';
import { acquireProjectCheckoutLock } from './project-checkout-lock';

async function link(project: Project, inputs: LinkedProjectInputs): Promise<void> {
  const answer = await projectFolders()?.linkProjectCheckout(project.id);
  if (!answer?.success) {
    if (answer?.canceled) return;
    toast.error(answer?.error || 'The folder could not be linked to this project.');
    return;
  }
  const isKept = await keepLinkedProject(await readLinkedProject(project, answer.checkout), inputs);
  toast.success(`Folder linked to ${project.name}.`);
  if (isKept) return;
  toast.warning(
    `The folder is linked, but ${project.name}'s offline copy could not be saved on this device.`,
  );
}

/** Lets the user choose the folder that holds the project's files here. */
export async function linkExistingFolder(
  project: Project,
  inputs: LinkedProjectInputs,
): Promise<void> {
  const release = acquireProjectCheckoutLock();
  if (!release) return;
  try {
    await link(project, inputs);
  } catch (error) {
    const fallback = 'The linked folder could not be verified. Refresh and try again.';
    toast.error(failureText(error, fallback));
  } finally {
    release();
  }
}
