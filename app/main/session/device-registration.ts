import { sendToCloud } from '../../../base/node/cloud-request';
import type { SessionStorage } from './session-storage';

/** What the registration needs of the link to the agent runtime. */
export interface DeviceRuntime {
  getRuntimeAvailability(): { connected: boolean };
  getSessionStorage(): SessionStorage | null;
  getRuntimeSessionIdentity(): { runtimeId: string; generation: number } | null;
}

export interface DeviceRegistrationOptions {
  apiBaseUrl: string;
  getBackend: () => DeviceRuntime | null;
  getAccessToken: () => string | null;
  fetchImpl?: typeof fetch;
}

const REQUEST_TIMEOUT_MS = 10_000;

/**
 * Makes this device known to the cloud service, once for each account, runtime and generation.
 * Without a runtime or an account there is nothing to tell, and that is no failure.
 */
export function createDeviceRegistration({
  apiBaseUrl,
  getBackend,
  getAccessToken,
  fetchImpl = fetch,
}: DeviceRegistrationOptions): () => Promise<void> {
  let registeredKey: string | null = null;
  let underWay: Promise<void> | null = null;

  const register = async (
    storage: SessionStorage,
    runtime: { runtimeId: string; generation: number },
    token: string,
    key: string,
  ) => {
    const body = {
      suggested_name: storage.getDeviceName(),
      platform: process.platform,
      origin_runtime_id: runtime.runtimeId,
      runtime_generation: runtime.generation,
    };
    const response = await sendToCloud(
      apiBaseUrl,
      `/projects/devices/${encodeURIComponent(storage.getMachineId())}`,
      { method: 'PUT', body, accessToken: token, timeoutMs: REQUEST_TIMEOUT_MS },
      fetchImpl,
    );
    if (!response.ok) {
      throw new Error('This computer could not be registered. Refresh to try again.');
    }
    registeredKey = key;
  };

  return async () => {
    const backend = getBackend();
    if (!backend?.getRuntimeAvailability().connected) return;
    if (underWay) return underWay;
    const storage = backend.getSessionStorage();
    const runtime = backend.getRuntimeSessionIdentity();
    const token = getAccessToken();
    if (!storage || !runtime || !token) return;
    const key = [storage.getUserId(), runtime.runtimeId, runtime.generation].map(String).join(':');
    if (key === registeredKey) return;
    underWay = register(storage, runtime, token, key).finally(() => {
      underWay = null;
    });
    return underWay;
  };
}
