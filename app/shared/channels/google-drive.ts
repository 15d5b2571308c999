import type { ServiceRecord } from '../ipc-result';
import { request } from './channel';

export const googleDriveChannels = {
  status: request<[], ServiceRecord>('google-drive:status', 0),
  connect: request<[], ServiceRecord>('google-drive:connect', 0),
  disconnect: request<[googleAccountId: string], ServiceRecord>('google-drive:disconnect', 1),
};
