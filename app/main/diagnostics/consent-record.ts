import { z } from 'zod';
import type { DiagnosticsConsentStatus } from '../../shared/channels/diagnostics';

/** The version of the privacy terms that users of this build are asked to accept. */
export const DIAGNOSTICS_POLICY = 'diagnostics-v3-logs';

export const localConsentRecord = z.object({
  state: z.enum(['unset', 'allowed', 'denied', 'denied_pending_sync']).default('unset'),
  /**
   * The revision of the consent in the cloud service. A request to change the consent must contain the current
   * revision.
   */
  revision: z.number().default(0),
  policyVersion: z.string().default(''),
  /** Identifies the period in which logs are shared. Each time the user turns sharing on, a new period begins. */
  consentEpoch: z.string().nullable().default(null),
  proofExpiresAt: z.number().nullable().default(null),
  uploadAvailable: z.boolean().default(false),
  /** The ID of the request to turn off sharing. Kept until the cloud service has received the request. */
  pendingChangeId: z.string().optional(),
});
export type LocalConsentRecord = z.output<typeof localConsentRecord>;

export const NO_CONSENT: LocalConsentRecord = localConsentRecord.parse({});

export const remoteDiagnosticsConsent = z.object({
  state: z.enum(['unset', 'allowed', 'denied']),
  revision: z.number(),
  policy_version: z.string(),
  consent_epoch: z.string().nullable(),
  enabled: z.boolean(),
  proof_ttl_seconds: z.number(),
  upload_available: z.boolean(),
});
export type RemoteDiagnosticsConsent = z.output<typeof remoteDiagnosticsConsent>;

export const fromRemote = (remote: RemoteDiagnosticsConsent, now: number): LocalConsentRecord => ({
  state: remote.state,
  revision: remote.revision,
  policyVersion: remote.policy_version,
  consentEpoch: remote.consent_epoch,
  proofExpiresAt: remote.enabled ? now + remote.proof_ttl_seconds * 1000 : null,
  uploadAvailable: remote.upload_available,
});

/**
 * The consent to share logs counts only on the computer where it was given, and only for the current privacy terms.
 * Removes any other consent from the cloud service's record.
 */
export function ignoreConsentFromOtherDevices(
  consentInCloud: LocalConsentRecord,
  consentOnThisDevice: LocalConsentRecord,
): LocalConsentRecord {
  const wasGivenHere =
    consentOnThisDevice.state === 'allowed' &&
    consentOnThisDevice.policyVersion === DIAGNOSTICS_POLICY &&
    consentOnThisDevice.consentEpoch === consentInCloud.consentEpoch;
  if (consentInCloud.state !== 'allowed' || wasGivenHere) return consentInCloud;
  return {
    ...consentInCloud,
    // If the user consented to earlier privacy terms, the state stays 'allowed', and the settings ask the user to
    // accept the current terms. If the user consented to the current terms on another computer, the state becomes
    // 'unset'.
    state: consentInCloud.policyVersion === DIAGNOSTICS_POLICY ? 'unset' : consentInCloud.state,
    // Without a `consentEpoch`, nothing is shared, even if the state is 'allowed'.
    consentEpoch: null,
    proofExpiresAt: null,
  };
}

export const toStatus = (record: LocalConsentRecord, now: number): DiagnosticsConsentStatus => ({
  ...record,
  enabled:
    record.state === 'allowed' &&
    record.policyVersion === DIAGNOSTICS_POLICY &&
    Boolean(record.consentEpoch) &&
    record.uploadAvailable &&
    (record.proofExpiresAt ?? 0) > now,
  pendingSync: record.state === 'denied_pending_sync',
});
