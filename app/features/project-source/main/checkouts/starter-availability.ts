/*
 * Asks the cloud service whether a feature is enabled for the account. A missing token, an error
 * response, a timeout or an unexpected answer all count as disabled.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { sendToCloud } from '../../../../../base/node/cloud-request';

const TIMEOUT_MS = 10_000;

/** Checks whether the account may create projects from starters, which require the feature "lean publishing". */
export async function fetchLeanPublishEnabled(
  apiBaseUrl: string,
  getAccessToken: () => Promise<string | null>,
): Promise<boolean> {
  try {
    const accessToken = apiBaseUrl && (await getAccessToken());
    if (!accessToken) return false;
    const response = await sendToCloud(apiBaseUrl, '/deployments/capabilities', {
      accessToken,
      timeoutMs: TIMEOUT_MS,
      redirect: 'error',
    });
    const answer: unknown = response.ok && (await response.json());
    // Accepts nothing but the boolean true, so a string such as "true" gives false.
    return isRecord(answer) && answer.lean_publish_enabled === true;
  } catch {
    return false;
  }
}
