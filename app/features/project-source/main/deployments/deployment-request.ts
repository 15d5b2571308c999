import { type CloudRequest, sendToCloud } from '../../../../../base/node/cloud-request';
import { responseJson } from './response-json';

const DEPLOYMENT_API_REQUEST_TIMEOUT_MS = 30_000;

/** What is told of a request that its user has ended. */
export const CANCELLED = 'Deployment request was cancelled.';

/** Asks the cloud service for what a deployment needs, or for the deployment itself. */
export async function sendDeploymentRequest(
  apiBaseUrl: string,
  path: string,
  request: Omit<CloudRequest, 'timeoutMs'>,
): Promise<Record<string, unknown>> {
  const timeoutMs = DEPLOYMENT_API_REQUEST_TIMEOUT_MS;
  return responseJson(await sendToCloud(apiBaseUrl, path, { ...request, timeoutMs }));
}
