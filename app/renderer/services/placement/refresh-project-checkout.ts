import { cloudApi } from '../cloud/cloud-api';
import { getProjectFoldersApi } from '../platform/main-process';

/**
 * How long to wait for the ID of this computer's agent runtime, which isn't known until the runtime has started and
 * registered.
 */
const MAX_WAIT_MS = 20_000;
const RETRY_INTERVAL_MS = 500;

async function waitForFolderRegistration(path: string, maxWaitMs: number) {
  const deadline = performance.now() + maxWaitMs;
  for (;;) {
    const folder = await getProjectFoldersApi()?.getProjectCheckoutRegistration(path);
    if (!folder?.success) {
      throw new Error(folder?.error || 'Selected folder could not be inspected.');
    }
    if (folder.checkout.origin_runtime_id) return folder;
    if (performance.now() > deadline) {
      throw new Error('Vostrel is still getting ready. Try again in a moment.');
    }
    await new Promise((resolve) => setTimeout(resolve, RETRY_INTERVAL_MS));
  }
}

/** Registers the project's folder on this computer with the cloud service, and returns the registration's ID. */
export async function refreshProjectCheckout(
  projectId: string,
  path: string,
  maxWaitMs = MAX_WAIT_MS,
): Promise<string> {
  const { checkout, repository } = await waitForFolderRegistration(path, maxWaitMs);
  const binding = await cloudApi.registerProjectCheckout(projectId, { checkout, repository });
  const id = binding.id ?? binding._id;
  if (!id || binding.project_id !== projectId) {
    throw new Error('The local checkout does not match this Project.');
  }
  return id;
}
