import { cloudApi } from '../cloud/cloud-api';
import { projectFolders } from '../platform/main-process';

/** Tells the cloud service anew of a project's folder here; answers the id that it now goes by. */
export async function refreshProjectCheckout(projectId: string, path: string): Promise<string> {
  const folder = await projectFolders()?.getProjectCheckoutRegistration(path);
  if (!folder?.success) throw new Error(folder?.error || 'Selected folder could not be inspected.');
  const { checkout, repository } = folder;
  if (!checkout.origin_runtime_id) {
    throw new Error('Vostrel is still getting ready. Try again in a moment.');
  }
  const binding = await cloudApi.registerProjectCheckout(projectId, { checkout, repository });
  const id = binding.id ?? binding._id;
  if (!id || binding.project_id !== projectId) {
    throw new Error('The local checkout does not match this Project.');
  }
  return id;
}
