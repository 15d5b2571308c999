import { event, request } from '../../../shared/channels/channel';
import type { ServiceRecord } from '../../../shared/ipc-result';

const onRequest = (name: string) => request<[request: ServiceRecord], ServiceRecord>(name, 1);

/** Backups of the work in projects. */
export const custodyChannels = {
  custodyProbe: request<[path: string, options: ServiceRecord], ServiceRecord>(
    'project:custody-probe',
    2,
  ),
  custodyRequestBackup: onRequest('custody:request-backup'),
  custodyGetState: request<[projectId: string], ServiceRecord>('custody:get-state', 1),
  custodyStateChanged: event<ServiceRecord>('custody:state-changed'),
};
