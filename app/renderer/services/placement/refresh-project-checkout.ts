import { cloudApi } from '../cloud/cloud-api';
import { projectFolders } from '../platform/main-process';

/** Right after a start the agent runtime still has to make itself known. */
const READY_WITHIN_MS = 20_000;
const ASK_AGAIN_AFTER_MS = 500;

async function describeFolder(path: string, patienceMs: number) {
  const end = performance.now() + patienceMs;
  for (;;) {
    const folder = await projectFolders()?.getProjectCheckoutRegistration(path);
    if (!folder?.success) {
      throw new Error(folder?.error || 'Selected folder could not be inspected.');
    }
    if (folder.checkout.origin_runtime_id) return folder;
    if (performance.now() > end) {
      throw new Error('Vostrel is still getting ready. Try again in a moment.');
    }
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_AFTER_MS));
  }
}

/** Tells the cloud service anew of a project's folder here; answers the id that it now goes by. */
export async function refreshProjectCheckout(
  projectId: string,
  path: string,
  patienceMs = READY_WITHIN_MS,
): Promise<string> {
  const { checkout, repository } = await describeFolder(path, patienceMs);
  const binding = await cloudApi.registerProjectCheckout(projectId, { checkout, repository });
  const id = binding.id ?? binding._id;
  if (!id || binding.project_id !== projectId) {
    throw new Error('The local checkout does not match this Project.');
  }
  return id;
}
