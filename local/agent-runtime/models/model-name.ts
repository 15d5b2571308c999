import type { CloudRequests } from '../cloud/cloud-requests';

/** What its provider calls a model of the service's catalog; null for one that is not in the catalog. */
export async function fetchProviderModelName(
  requests: CloudRequests,
  modelId: string,
  signal: AbortSignal,
): Promise<string | null> {
  const configuration = await requests.json({ path: '/config/credentials/providers', signal });
  const names = new Map(Object.entries(configuration.resolved_model_names ?? {}));
  const name = names.get(modelId);
  return typeof name === 'string' && name ? name : null;
}
