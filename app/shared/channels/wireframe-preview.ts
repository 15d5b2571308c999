import type { ServiceRecord } from '../ipc-result';
import { request } from './channel';

export const wireframePreviewChannels = {
  open: request<[payload: ServiceRecord], ServiceRecord>('wireframePreview:open', 1),
  setBounds: request<[payload: ServiceRecord], { success: true }>('wireframePreview:setBounds', 1),
  close: request<[previewId: string], { success: true }>('wireframePreview:close', 1),
};
