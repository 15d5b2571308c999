/*
 * Renders a component that throws inside the boundary, and then lets the restart fail, to check
 * the error page, the log entry and the advice to reopen the app by hand.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { RecoveryBoundary } from './recovery-boundary';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function Broken(): never {
  throw new Error('no such chat');
}

it('replaces a broken interface with an error message, and explains what to do if restarting fails', async () => {
  // Keeps the expected errors out of the test output and records them for the check below.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const restartApp = vi.fn(() => Promise.reject(new Error('busy')));
  vi.stubGlobal('DesktopBridge', { restartApp });
  render(
    <RecoveryBoundary>
      <p>Chats</p>
      <Broken />
    </RecoveryBoundary>,
  );
  expect(screen.queryByText('Chats')).toBeNull();
  expect(screen.getByRole('alert').textContent).toContain('Something went wrong');
  expect(log).toHaveBeenCalledWith(
    'Vostrel could not render the app',
    new Error('no such chat'),
    expect.stringContaining('Broken'),
  );

  const button = screen.getByRole('button', { name: 'Restart app' });
  await act(async () => button.click());
  // `getByText` throws if the text is missing, so this line is a check in itself.
  screen.getByText('Please close and reopen Vostrel to restart.');
  // The button must still work after a failed attempt.
  await act(async () => button.click());
  expect(restartApp).toHaveBeenCalledTimes(2);
});
