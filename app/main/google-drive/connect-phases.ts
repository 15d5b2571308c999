import { getErrorMessage } from '../../../base/common/message-of';
import type { GoogleDriveConnectPhase } from '../../shared/channels/google-drive';

const PHASE_ERROR_MESSAGES: Record<GoogleDriveConnectPhase, string> = {
  callback_receipt: 'Google Drive authorization callback failed.',
  token_exchange: 'Google Drive connection failed during token exchange.',
  refresh_token_validation:
    'Google Drive connection failed because Google did not return a refresh token.',
  drive_about_lookup: 'Google Drive connection failed while looking up the Google Drive account.',
  credential_persistence: 'Google Drive connection failed while saving credentials on this device.',
};

const PHASE_LABELS: Record<GoogleDriveConnectPhase, string> = {
  callback_receipt: 'callback receipt',
  token_exchange: 'token exchange',
  refresh_token_validation: 'refresh-token validation',
  drive_about_lookup: 'Drive account lookup',
  credential_persistence: 'credential persistence',
};

interface PhaseFailure {
  /** A description of the error that is safe to show to the user. */
  safeReason?: string;
  /** The HTTP status of Google's response, if there was one. */
  statusCode?: number;
  cause?: unknown;
}

/** An error in one of the phases of a sign-in with Google. */
export class GoogleDriveConnectPhaseError extends Error {
  override name = 'GoogleDriveConnectPhaseError';
  readonly safeReason?: string;
  readonly statusCode?: number;

  constructor(
    readonly phase: GoogleDriveConnectPhase,
    { safeReason, statusCode, cause }: PhaseFailure = {},
  ) {
    super([PHASE_ERROR_MESSAGES[phase], safeReason].filter(Boolean).join(' '), { cause });
    this.safeReason = safeReason;
    this.statusCode = statusCode;
  }
}

/**
 * Logs how one step of the sign-in with Google has ended. Never logs tokens, codes or secrets, only whether they are
 * present.
 */
export function logGoogleDriveConnectPhase(
  phase: GoogleDriveConnectPhase,
  status: 'success' | 'failure',
  details: Record<string, unknown> = {},
): void {
  const log = status === 'failure' ? console.warn : console.info;
  log('[google-drive-oauth]', { event: 'google_drive_oauth_phase', phase, status, ...details });
}

export function formatGoogleDriveConnectError(error: unknown): string {
  if (!(error instanceof GoogleDriveConnectPhaseError)) return getErrorMessage(error);
  const { phase, statusCode, safeReason } = error;
  return [
    `${PHASE_LABELS[phase]} failed.`,
    statusCode && `Google returned HTTP ${statusCode}.`,
    safeReason,
  ]
    .filter(Boolean)
    .join(' ');
}

export const googleDriveConnectPhase = (error: unknown): GoogleDriveConnectPhase | undefined =>
  error instanceof GoogleDriveConnectPhaseError ? error.phase : undefined;

/** Returns the name of an error's class for the log. */
export const getErrorClassName = (error: unknown): string =>
  error instanceof Error ? error.name || 'Error' : typeof error;
