import type { DiagnosticsConsentStatus } from './diagnostics';

/** Of somebody who shares logs, where nothing else is given. */
export const consentStatus = (
  changes: Partial<DiagnosticsConsentStatus> = {},
): DiagnosticsConsentStatus => ({
  state: 'allowed',
  revision: 1,
  policyVersion: 'diagnostics-v3-logs',
  consentEpoch: 'epoch',
  proofExpiresAt: Date.now() + 60_000,
  uploadAvailable: true,
  enabled: (changes.state ?? 'allowed') === 'allowed',
  pendingSync: changes.state === 'denied_pending_sync',
  ...changes,
});
