import type { IpcResult, ServiceRecord } from '../ipc-result';
import { request } from './channel';

export const sessionChannels = {
  getId: request<[], IpcResult & { sessionId: string | null }>('session:get-id', 0),
  getMachineId: request<[], IpcResult & { machineId: string | null }>('session:get-machine-id', 0),
  pickFolder: request<[], ServiceRecord>('session:pick-folder', 0),
  validateProjectName: request<[name: string], string | null>('session:validate-project-name', 1),
  createProjectFolder: request<[projectName: string, starter: string], IpcResult<{ path: string }>>(
    'session:create-project-folder',
    2,
  ),
};
