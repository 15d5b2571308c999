/*
 * Shows the state of diagnostics sharing with a single button that reverses it. The hook supplies
 * the status and the requests, and a separate function turns the status into texts. That function
 * also decides what the button does, so label and effect can't drift apart.
 */
import { Activity } from 'lucide-react';
import { Button, ErrorBanner, Icon } from '../../kit';
import { SectionHeader, SettingRow } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import { getDiagnosticsSharingTexts } from './sharing-texts';
import { useDiagnosticsConsent } from './use-diagnostics-consent';

/** Shows whether this computer shares its logs, and lets the user change that. */
export function DiagnosticsSettings({ active }: SettingsSectionProps) {
  const { status, error, isChanging, retry, change } = useDiagnosticsConsent(active);
  // The error matters here only while no status is known. After a failed change with a known
  // status, the texts still describe that status and the error gets its own banner.
  const { warnings, line, button, enables } = getDiagnosticsSharingTexts(status, error !== null);
  // A click passes `enables` to `change`, and the button stays disabled until the request ends,
  // which prevents overlapping choices.
  return (
    <>
      <SectionHeader
        title="Privacy & Diagnostics"
        description="With permission, Vostrel shares app, renderer and sidecar log messages, error details and device metadata for up to 30 days. We redact common credentials, emails and paths on your device, but redaction can miss sensitive content, including code or file contents in logs. Turning sharing off stops collection and deletes pending uploads on this device."
      />
      <div className="settings__block">
        {warnings.map((warning) => (
          <ErrorBanner
            key={warning}
            tone="warning"
            title={warning}
            className="diagnostics-warning"
          />
        ))}
        {error && <ErrorBanner title={error} action={{ label: 'Try again', onClick: retry }} />}
        <SettingRow
          mark={<Icon icon={Activity} size={20} />}
          title="Diagnostics sharing"
          description={line}
        >
          <Button
            variant="outline"
            size="sm"
            disabled={isChanging}
            disabledReason="Your choice is being saved"
            onClick={() => void change(enables)}
          >
            {button}
          </Button>
        </SettingRow>
      </div>
    </>
  );
}
