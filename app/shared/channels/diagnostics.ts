import type { RendererDiagnosticEvent } from '../renderer-diagnostics';
import { createMessageChannel, createRequestChannel } from './channel';

/** The last known decision of an account on whether to share this computer's logs. */
export interface DiagnosticsConsentStatus {
  state: 'unset' | 'allowed' | 'denied' | 'denied_pending_sync';
  revision: number;
  policyVersion: string;
  consentEpoch: string | null;
  /** Milliseconds since the epoch. */
  proofExpiresAt: number | null;
  /** Whether the cloud service accepts logs. */
  uploadAvailable: boolean;
  /** Whether logs are currently shared. */
  enabled: boolean;
  /** Whether sharing was turned off here, but the cloud service hasn't been informed yet. */
  pendingSync: boolean;
}

export const diagnosticsChannels = {
  getConsent: createRequestChannel<[], DiagnosticsConsentStatus>('diagnostics:get-consent', 0),
  setConsent: createRequestChannel<[enabled: boolean], DiagnosticsConsentStatus>(
    'diagnostics:set-consent',
    1,
  ),
};

export const rendererDiagnosticEvent = createMessageChannel<[event: RendererDiagnosticEvent]>(
  'diagnostics:renderer-event',
);
