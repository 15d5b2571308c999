/*
 * Tests the code backup section against a stubbed desktop bridge, whose answers decide what each
 * test sees. Some bridge calls are left pending, so that the tests can choose when an answer or a
 * device approval arrives. Leaving the section is simulated by rendering it again with `active`
 * set to false, not by unmounting it.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { GitHubIntegrationStatus } from '../../../features/project-source/contract/github';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import type { SettingsSectionProps } from '../settings-section';
import { CodeBackupSettings } from './code-backup-settings';

afterEach(() => {
  // Unmounts the section while the stubbed bridge still exists, in case its cleanup needs the
  // bridge.
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The starting point of the tests: the CLI is installed and the app configured, but no GitHub
 * account is connected. Vostrel Git is available regardless.
 */
const signedOut: GitHubIntegrationStatus = {
  cli: { installed: true, connected: false },
  app: { configured: true, connected: false },
  pat: { connected: false },
  selected: null,
  projectCreation: { state: 'cli_required' },
  managedSourceAvailable: true,
  sourceProvider: 'vostrel',
};
const connected = { ...signedOut, app: { configured: true, connected: true, login: 'ada' } };

function open(bridge: object) {
  vi.stubGlobal('DesktopBridge', { githubIntegration: bridge });
  const draw = (active: boolean) => (
    <AccountQueryClientProvider accountId="ann">
      <CodeBackupSettings {...({ active } as SettingsSectionProps)} />
    </AccountQueryClientProvider>
  );
  const { rerender } = render(draw(true));
  const click = (name: string) => act(async () => screen.getByRole('button', { name }).click());
  return { click, show: (active: boolean) => act(async () => rerender(draw(active))) };
}

it('shows whether Vostrel Git is available, and checks again on “Retry” and when the window gets the focus', async () => {
  const status = vi.fn(async (): Promise<object> => ({ success: false, error: 'No answer.' }));
  const { click } = open({ status });
  await screen.findByText('No answer.');
  // After a failed check the badge has to show a result, not the loading placeholder.
  screen.getByText('Unavailable');
  status.mockResolvedValue({ success: true, status: signedOut });
  await click('Retry');
  await screen.findByText('Included');
  expect(screen.queryByText('No answer.')).toBeNull();
  const without = { ...signedOut, managedSourceAvailable: false };
  status.mockResolvedValue({ success: true, status: without });
  // No button is clicked here: the focus event alone must lead to a new check, which now finds the
  // service unavailable.
  await act(async () => void window.dispatchEvent(new Event('focus')));
  await screen.findByText('Unavailable');
});

it('allows only one attempt to connect the GitHub App at a time, and cancels it when the user clicks “Cancel” or leaves the section', async () => {
  // These placeholders are replaced once the section calls the bridge. From then on, `finish`
  // answers the latest connection attempt and `approve` delivers a device code.
  let finish = (_answer: object) => {};
  let approve = (_approval: object) => {};
  const connect = vi.fn(() => new Promise<object>((resolve) => (finish = resolve)));
  const cancel = vi.fn(async () => ({ success: true }));
  const { click, show } = open({
    connect,
    cancel,
    status: async () => ({ success: true, status: signedOut }),
    onDeviceApproval(listener: typeof approve) {
      approve = listener;
      return () => {};
    },
  });
  await screen.findByText('Included');
  const button = screen.getByRole('button', { name: 'Connect GitHub' });
  // Clicks twice without waiting in between, so the second click comes before the first attempt
  // has an answer.
  await act(async () => {
    button.click();
    button.click();
  });
  expect(connect).toHaveBeenCalledOnce();
  const approval = { userCode: 'ABCD-1234', verificationUrl: 'https://github.com/login/device' };
  await act(async () => approve(approval));
  screen.getByText('ABCD-1234');
  await show(false);
  expect(cancel).toHaveBeenCalledOnce();
  // The answer and another approval arrive after the user has left. Neither may leave a trace when
  // the section is shown again.
  await act(async () => finish({ success: false, error: 'Cancelled.', status: signedOut }));
  await act(async () => approve(approval));
  await show(true);
  expect([screen.queryByText('ABCD-1234'), screen.queryByText('Cancelled.')]).toEqual([null, null]);

  // The cancelled attempt must not block the button for good, since the second half of the test
  // starts a new attempt.
  await waitFor(() =>
    expect(screen.getByText('Connect GitHub', { selector: 'button' })).toHaveProperty(
      'disabled',
      false,
    ),
  );
  await click('Connect GitHub');
  await act(async () => approve(approval));
  screen.getByText('ABCD-1234');
  await click('Cancel');
  expect(screen.queryByText('ABCD-1234')).toBeNull();
  // The connection succeeds although the user has clicked “Cancel”. The section must show what the
  // bridge reports, so the account appears as connected.
  await act(async () => finish({ success: true, status: connected }));
  screen.getByText('@ada');
  screen.getByRole('button', { name: 'Disconnect GitHub App' });
});

it('explains how to sign in with gh until the GitHub CLI is connected', async () => {
  const status = vi.fn(async () => ({ success: true, status: signedOut }));
  const { click } = open({ status });
  await screen.findByText('Included');
  await click('Connect CLI');
  // The status hasn't changed yet, so the instructions have to stay open after this refresh.
  await click('Refresh connection');
  screen.getByText('gh auth login');
  const cli = { installed: true, connected: true, login: 'ada' };
  status.mockResolvedValue({ success: true, status: { ...signedOut, cli } });
  // Now the CLI is connected, and the dialog has to close without a click on a close button.
  await click('Refresh connection');
  await screen.findByText('@ada');
  expect(screen.queryByText('gh auth login')).toBeNull();
});
