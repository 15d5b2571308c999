import type { ServiceRecord } from '../ipc-result';
import type { RendererDiagnosticEvent } from '../renderer-diagnostics';
import { message, request } from './channel';

export const diagnosticsChannels = {
  getConsent: request<[], ServiceRecord>('diagnostics:get-consent', 0),
  setConsent: request<[enabled: boolean], ServiceRecord>('diagnostics:set-consent', 1),
};

export const rendererDiagnosticEvent = message<[event: RendererDiagnosticEvent]>(
  'diagnostics:renderer-event',
);
