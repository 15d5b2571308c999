import type { ServiceRecord } from '../ipc-result';
import { event, request } from './channel';

export const updateChannels = {
  getState: request<[], ServiceRecord>('app-update:get-state', 0),
  checkForUpdates: request<[], ServiceRecord>('app-update:check', 0),
  downloadUpdate: request<[], ServiceRecord>('app-update:download', 0),
  restartToUpdate: request<[], ServiceRecord>('app-update:restart-and-install', 0),
  onStateChanged: event<ServiceRecord>('app-update:state-changed'),
};
