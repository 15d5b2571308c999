import type { ServiceRecord } from '../ipc-result';
import type { RendererDiagnosticEvent } from '../renderer-diagnostics';
import { message, request } from './channel';

export interface DiagnosticsConsentStatus {
  state: 'unset' | 'allowed' | 'denied' | 'denied_pending_sync';
}

export const diagnosticsChannels = {
  getConsent: request<[], DiagnosticsConsentStatus>('diagnostics:get-consent', 0),
  setConsent: request<[enabled: boolean], ServiceRecord>('diagnostics:set-consent', 1),
};

export const rendererDiagnosticEvent = message<[event: RendererDiagnosticEvent]>(
  'diagnostics:renderer-event',
);
