import { type CloudRequest, sendToCloud } from '../../../../../base/node/cloud-request';
import { responseJson } from './response-json';

const DEPLOYMENT_API_REQUEST_TIMEOUT_MS = 30_000;

/** The message for a request that the user has canceled. */
export const CANCELLED = 'Deployment request was cancelled.';

/** Sends a request about a deployment to the cloud service, and returns the response. */
export async function sendDeploymentRequest(
  apiBaseUrl: string,
  path: string,
  request: Omit<CloudRequest, 'timeoutMs'>,
): Promise<Record<string, unknown>> {
  const timeoutMs = DEPLOYMENT_API_REQUEST_TIMEOUT_MS;
  return responseJson(await sendToCloud(apiBaseUrl, path, { ...request, timeoutMs }));
}
