import { request } from '../../../shared/channels/channel';
import type { ServiceRecord } from '../../../shared/ipc-result';

const answered = (name: string) => request<[payload: ServiceRecord], ServiceRecord>(name, 1);
const answeredById = (name: string) => request<[conversationId: string], ServiceRecord>(name, 1);

/** Previews that run in a cloud sandbox. */
export const CLOUD_PREVIEW_IPC = {
  connect: answered('cloudPreview:connect'),
  disconnect: answeredById('cloudPreview:disconnect'),
  start: answered('cloudPreview:start'),
  snapshot: answeredById('cloudPreview:snapshot'),
  restoreLocal: answered('cloudPreview:restoreLocal'),
};

/** Moving a conversation's work between this computer and a cloud sandbox. */
export const RUNTIME_HANDOFF_IPC = {
  readiness: request<[], ServiceRecord>('runtimeHandoff:readiness', 0),
  start: answered('runtimeHandoff:start'),
  resumeLocal: answered('runtimeHandoff:resumeLocal'),
};
