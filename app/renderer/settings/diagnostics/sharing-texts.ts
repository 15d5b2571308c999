/*
 * Translates a consent status into the warnings, line and button of the settings. The cases are
 * tested in order and the first match wins, so moving one changes the result.
 */
import type { DiagnosticsConsentStatus } from '../../../shared/channels/diagnostics';

export interface DiagnosticsSharingTexts {
  warnings: string[];
  line: string;
  button: string;
  /** Whether the button enables sharing, rather than disabling it. */
  enables: boolean;
}

const NEEDS_CONFIRMATION =
  'Diagnostic sharing needs your confirmation. Review the description above and enable sharing to continue.';

export function getDiagnosticsSharingTexts(
  status: DiagnosticsConsentStatus | null,
  hasStatusCheckFailed = false,
): DiagnosticsSharingTexts {
  // Offers only to disable, because sharing may be on.
  if (!status && hasStatusCheckFailed) {
    return {
      warnings: [],
      line: 'Vostrel couldn’t check whether diagnostics sharing is on. You can still turn it off.',
      button: 'Disable diagnostics',
      enables: false,
    };
  }
  // No answer yet and no failure: shows sharing as off for now.
  if (!status) return createOffTexts([]);
  const { enabled, uploadAvailable, pendingSync } = status;
  const isAllowed = status.state === 'allowed';
  // Comes before the other checks, so a local opt-out shows as off whatever else the status says.
  if (pendingSync) return createOffTexts(['Disabled locally. Waiting to confirm with the server.']);
  // If uploads are unavailable, this case is skipped: "allowed" with `enabled: false` then reaches
  // the last return, with the warning about paused uploads.
  if (isAllowed && !enabled && uploadAvailable) {
    return {
      warnings: [NEEDS_CONFIRMATION],
      line: 'Paused until you accept the updated policy. Nothing is being shared.',
      button: 'Review and enable diagnostics',
      enables: true,
    };
  }
  if (!isAllowed) {
    return createOffTexts(
      uploadAvailable
        ? []
        : [
            'Uploads are paused because private diagnostic storage has not been configured. You can still save your sharing preference.',
          ],
    );
  }
  return {
    warnings: uploadAvailable
      ? []
      : [
          'Diagnostics sharing is enabled, but uploads are paused until private diagnostic storage is configured.',
        ],
    line: 'Fixed diagnostic events may be shared from this device.',
    button: 'Disable diagnostics',
    enables: false,
  };
}

/**
 * Can be defined below its use, because it is called only after the module has loaded.
 */
const createOffTexts = (warnings: string[]): DiagnosticsSharingTexts => ({
  warnings,
  line: 'Diagnostic sharing is off.',
  button: 'Enable diagnostics',
  enables: true,
});
