import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import type { SettingsSectionProps } from '../settings-section';
import { CodeBackupSettings } from './code-backup-settings';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('tells whether Vostrel Git is there, and looks again when asked or come back to', async () => {
  const status = vi.fn(async (): Promise<object> => ({ success: false, error: 'No answer.' }));
  vi.stubGlobal('DesktopBridge', { githubIntegration: { status } });
  render(
    <AccountQueryClientProvider accountId="ann">
      <CodeBackupSettings {...({ active: true } as SettingsSectionProps)} />
    </AccountQueryClientProvider>,
  );
  await screen.findByText('No answer.');
  screen.getByText('Unavailable');
  status.mockResolvedValue({ success: true, status: { managedSourceAvailable: true } });
  await act(async () => screen.getByRole('button', { name: 'Retry' }).click());
  await screen.findByText('Included');
  expect(screen.queryByText('No answer.')).toBeNull();
  status.mockResolvedValue({ success: true, status: { managedSourceAvailable: false } });
  await act(async () => void window.dispatchEvent(new Event('focus')));
  await screen.findByText('Unavailable');
});
