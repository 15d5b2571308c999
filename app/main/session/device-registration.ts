import { sendToCloud } from '../../../base/node/cloud-request';
import type { SessionStorage } from './session-storage';

/**
 * The parts of the connection to the agent runtime that are needed to register this computer with the cloud service.
 */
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
 * Returns a function that registers this computer with the cloud service if the agent runtime is connected. After that,
 * it registers the computer again only if the account or the runtime's session has changed.
 */
export function createDeviceRegistration({
  apiBaseUrl,
  getBackend,
  getAccessToken,
  fetchImpl = fetch,
}: DeviceRegistrationOptions): () => Promise<void> {
  let registeredKey: string | null = null;
  let currentRegistration: Promise<void> | null = null;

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
    if (currentRegistration) return currentRegistration;
    const storage = backend.getSessionStorage();
    const runtime = backend.getRuntimeSessionIdentity();
    const token = getAccessToken();
    if (!storage || !runtime || !token) return;
    const key = [storage.getUserId(), runtime.runtimeId, runtime.generation].map(String).join(':');
    if (key === registeredKey) return;
    currentRegistration = register(storage, runtime, token, key).finally(() => {
      currentRegistration = null;
    });
    return currentRegistration;
  };
}
