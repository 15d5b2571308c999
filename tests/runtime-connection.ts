import { join } from 'node:path';
import { Backend, type BackendConfig } from '../app/main/backend/backend';
import { SessionStorage } from '../app/main/session/session-storage';
import { ACCESS_TOKEN, RUNTIME_PROGRAM, type SimulatedCloudService } from './agent-runtime-fixture';

export interface LinkOptions {
  folder: string;
  service: SimulatedCloudService;
  /** The faults that the agent runtime simulates. */
  faults?: object;
  command?: string;
  env?: Record<string, string>;
  credentials?: BackendConfig['credentials'];
  hostActions?: BackendConfig['hostActions'];
}

/** Creates the application's connection to a real agent runtime, without the rest of the application. */
export function createRuntimeConnection({
  folder,
  service,
  faults,
  command = RUNTIME_PROGRAM,
  env,
  credentials,
  hostActions,
}: LinkOptions) {
  const socketPath = join(folder, 'runtime.sock');
  const token = { accessToken: ACCESS_TOKEN, accountId: 'user-1', generation: 1 };
  return new Backend({
    mode: 'desktop',
    apiBaseUrl: service.address,
    cloud: {
      credentialProvider: () => token,
      refreshAccessToken: async () => ({ status: 'ok', reason: null, ...token }),
    },
    credentials,
    hostActions,
    sessionStorage: new SessionStorage({ userDataPath: folder, homeFolder: folder }),
    sidecar: {
      command,
      args: ['--socket-path', socketPath],
      socketPath,
      env: {
        ...env,
        VOSTREL_USER_DATA_PATH: folder,
        ...(faults && { VOSTREL_RUNTIME_FAULTS: JSON.stringify(faults) }),
      },
      startupTimeoutMs: 30_000,
    },
  });
}
