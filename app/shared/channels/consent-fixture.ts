import type { DiagnosticsConsentStatus } from './diagnostics';

/** Creates a consent status for tests. Without `changes`, the user has agreed to share logs. */
export const createConsentStatus = (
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
