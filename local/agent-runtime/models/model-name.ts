import type { CloudRequests } from '../cloud/cloud-requests';

/**
 * Returns the provider's name for a model in the cloud service's catalog, or null if the catalog doesn't contain it.
 */
export async function fetchProviderModelName(
  requests: CloudRequests,
  catalogModelId: string,
  signal: AbortSignal,
): Promise<string | null> {
  const configuration = await requests.json({ path: '/config/credentials/providers', signal });
  const names = new Map(Object.entries(configuration.resolved_model_names ?? {}));
  const name = names.get(catalogModelId);
  return typeof name === 'string' && name ? name : null;
}
