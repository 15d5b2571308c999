/*
 * Asks the cloud service which project folders it has on record for a device and reduces the
 * answer to a list of paths. A failed request or an answer that isn't a list throws, so an empty
 * result means that no usable folder is on record.
 */
import { hasText } from '../../../../../base/common/non-empty-text';
import { sendToCloud } from '../../../../../base/node/cloud-request';

export interface ProjectEntry {
  path: string;
}

export interface DeviceCheckoutRequest {
  apiBaseUrl: string;
  deviceId: string;
  accessToken: string;
  fetchImpl?: typeof fetch;
}

const REQUEST_TIMEOUT_MS = 10_000;

/** Lists the folders on this computer that the cloud service has on record for the signed-in account. */
export async function listDeviceCheckouts({
  apiBaseUrl,
  deviceId,
  accessToken,
  fetchImpl,
}: DeviceCheckoutRequest): Promise<ProjectEntry[]> {
  const response = await sendToCloud(
    apiBaseUrl,
    `/projects/devices/${encodeURIComponent(deviceId)}/checkouts`,
    { accessToken, timeoutMs: REQUEST_TIMEOUT_MS },
    fetchImpl,
  );
  if (!response.ok) {
    throw new Error(
      `The cloud service could not list this computer's project folders (HTTP ${response.status}).`,
    );
  }
  const records: unknown = await response.json();
  if (!Array.isArray(records))
    throw new Error('The cloud service returned an invalid list of project folders.');
  // The cast checks nothing; the filter does. Entries that are null or have no usable path are
  // dropped without an error: [{ local_path: '/a' }, null, {}] gives [{ path: '/a' }].
  return records
    .map((record) => (record as { local_path?: unknown } | null)?.local_path)
    .filter(hasText)
    .map((path) => ({ path }));
}
