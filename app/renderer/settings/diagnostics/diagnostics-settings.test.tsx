/*
 * Tests the diagnostics settings on two levels. A table checks the texts for single consent
 * statuses, and the other tests render the section against a fake bridge. In those, the handler
 * for setting consent replaces the handler for reading it, which imitates a computer that has
 * already stored the choice when the call fails or returns. The order of these replacements
 * therefore decides what the section sees next.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { createFakeDesktopBridge } from '../../../bridge/fake-bridge';
import { createConsentStatus } from '../../../shared/channels/consent-fixture';
import {
  type DiagnosticsConsentStatus,
  diagnosticsChannels,
} from '../../../shared/channels/diagnostics';
import {
  applyPendingDiagnosticsOptIn,
  recordPendingDiagnosticsOptIn,
} from '../../sign-in/pending-diagnostics-opt-in';
import type { SettingsSectionProps } from '../settings-section';
import { DiagnosticsSettings } from './diagnostics-settings';
import { getDiagnosticsSharingTexts } from './sharing-texts';

/**
 * Anchored and without an "s" after "Diagnostic", so it can't match the warning "Diagnostics
 * sharing is enabled…".
 */
const OFF = /^Diagnostic sharing is off/;

// The columns are the changes to the default status, the expected warning or null, the line, and
// the start of the button's label.
it.each<[Partial<DiagnosticsConsentStatus>, RegExp | null, RegExp, string]>([
  [{}, null, /may be shared/, 'Disable'],
  [{ enabled: false }, /needs your confirmation/, /Nothing is being shared/, 'Review and enable'],
  [
    { enabled: false, uploadAvailable: false },
    /^Diagnostics sharing is enabled/,
    /may be/,
    'Disable',
  ],
  [{ state: 'unset' }, null, OFF, 'Enable'],
  [{ state: 'denied', uploadAvailable: false }, /^Uploads are paused/, OFF, 'Enable'],
  [{ state: 'denied_pending_sync', uploadAvailable: false }, /^Disabled locally/, OFF, 'Enable'],
])('describes what is shared with the consent status %j', (changes, warning, line, button) => {
  const texts = getDiagnosticsSharingTexts(createConsentStatus(changes));
  // Compares the whole list, so an unexpected second warning fails as well.
  expect(texts.warnings).toEqual(warning ? [expect.stringMatching(warning)] : []);
  expect(texts.line).toMatch(line);
  expect(texts.button).toBe(`${button} diagnostics`);
  expect(texts.enables).toBe(button !== 'Disable');
});

afterEach(() => {
  cleanup();
  // Comes after `cleanup`, so that the unmounting component clears its interval with the same fake
  // timers that created it.
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('lets the user disable sharing while the service is unavailable, and updates the status afterwards', async () => {
  // The fake clock also advances with real time, because `findByText` and `waitFor` would
  // otherwise wait for timers that never fire.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const fake = createFakeDesktopBridge();
  vi.stubGlobal('DesktopBridge', fake.bridge);
  fake.answer(diagnosticsChannels.getConsent, () => {
    throw new Error('fetch failed');
  });
  // The call fails, but the status read afterwards is no longer "allowed". The hook then returns
  // that status instead of the error.
  fake.answer(diagnosticsChannels.setConsent, () => {
    fake.answer(diagnosticsChannels.getConsent, () =>
      createConsentStatus({ state: 'denied_pending_sync' }),
    );
    throw new Error('fetch failed');
  });
  render(<DiagnosticsSettings {...({ active: true } as SettingsSectionProps)} />);
  await screen.findByText('Diagnostics consent is currently unavailable.');
  // With an unknown status the section must not claim that sharing is off.
  expect(screen.queryByText(OFF)).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: 'Disable diagnostics' }));
  await screen.findByText('Disabled locally. Waiting to confirm with the server.');
  fake.answer(diagnosticsChannels.getConsent, () => createConsentStatus({ state: 'denied' }));
  // Matches the hook's interval of 5000 ms, so one repeated read happens and finds "denied"
  // without any click.
  await vi.advanceTimersByTimeAsync(5000);
  await waitFor(() => expect(screen.queryByText(/^Disabled locally/)).toBeNull());
  screen.getByText(OFF);
});

it('shows sharing as off as soon as this computer has stopped it, even if the service hasn’t confirmed that', async () => {
  const fake = createFakeDesktopBridge();
  vi.stubGlobal('DesktopBridge', fake.bridge);
  fake.answer(diagnosticsChannels.getConsent, () => createConsentStatus());
  fake.answer(diagnosticsChannels.setConsent, () => {
    fake.answer(diagnosticsChannels.getConsent, () =>
      createConsentStatus({ state: 'denied_pending_sync' }),
    );
    throw new Error('fetch failed');
  });
  render(<DiagnosticsSettings {...({ active: true } as SettingsSectionProps)} />);
  fireEvent.click(await screen.findByRole('button', { name: 'Disable diagnostics' }));
  await screen.findByText('Disabled locally. Waiting to confirm with the server.');
  screen.getByText(OFF);
  // Disabling succeeded locally, so the service's failure must not appear as an error.
  expect(screen.queryByRole('alert')).toBeNull();

  // Enabling has no such local fallback: the same failing handler now has to produce an error.
  fireEvent.click(screen.getByRole('button', { name: 'Enable diagnostics' }));
  await screen.findByText('Could not enable diagnostics.');
  fake.answer(diagnosticsChannels.getConsent, () => createConsentStatus({ state: 'denied' }));
  // Retrying reads the status again rather than repeating the attempt to enable. The answer is now
  // "denied", which removes both the error and the pending warning.
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }));
  await waitFor(() => expect(screen.queryByRole('status')).toBeNull());
  expect(screen.queryByRole('alert')).toBeNull();
});

it('the settings show diagnostics as enabled as soon as the consent that the user gave at sign-in is applied', async () => {
  const fake = createFakeDesktopBridge();
  vi.stubGlobal('DesktopBridge', fake.bridge);
  fake.answer(diagnosticsChannels.getConsent, () => createConsentStatus({ state: 'unset' }));
  // From here on, reading returns the default status, for which the button says "Disable
  // diagnostics".
  fake.answer(diagnosticsChannels.setConsent, () => {
    fake.answer(diagnosticsChannels.getConsent, () => createConsentStatus());
    return createConsentStatus();
  });
  render(<DiagnosticsSettings {...({ active: true } as SettingsSectionProps)} />);
  await screen.findByText(OFF);
  recordPendingDiagnosticsOptIn(true, false);
  // Nothing in the section is clicked, so the new button can appear only if the open section reads
  // the status again by itself.
  await applyPendingDiagnosticsOptIn();
  await screen.findByRole('button', { name: 'Disable diagnostics' });
});
