import type { RendererDiagnosticEvent } from '../renderer-diagnostics';
import { message, request } from './channel';

/** What an account has decided on sharing this computer's logs, as it was last known here. */
export interface DiagnosticsConsentStatus {
  state: 'unset' | 'allowed' | 'denied' | 'denied_pending_sync';
  revision: number;
  policyVersion: string;
  consentEpoch: string | null;
  /** Milliseconds since the epoch. */
  proofExpiresAt: number | null;
  /** The cloud service takes logs. */
  uploadAvailable: boolean;
  /** Logs are shared now. */
  enabled: boolean;
  /** Switched off here, and the cloud service has yet to hear of it. */
  pendingSync: boolean;
}

export const diagnosticsChannels = {
  getConsent: request<[], DiagnosticsConsentStatus>('diagnostics:get-consent', 0),
  setConsent: request<[enabled: boolean], DiagnosticsConsentStatus>('diagnostics:set-consent', 1),
};

export const rendererDiagnosticEvent = message<[event: RendererDiagnosticEvent]>(
  'diagnostics:renderer-event',
);
