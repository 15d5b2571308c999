/*
 * Renders the dialogs for new projects and checks what the user would notice: the backup
 * destination that reaches `onCreate`, the moment the GitHub choice becomes selectable, and the
 * name in the field after a collision. The first two tests render `StartProjectModal` directly and
 * control the git host through a stubbed `DesktopBridge`. The third goes through
 * `AddProjectDialogs` and steers it by publishing a question on an `AddProjectFlow`.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { AddProjectFlow } from './add-project-flow';
import { AddProjectDialogs } from './project-dialogs';
import { StartProjectModal } from './start-project-modal';

afterEach(() => {
  // Unmounts before the clock and the globals are restored, so that effects are cleaned up under
  // the same conditions in which they ran.
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('uses the account’s default git host for the backup if the GitHub connection is still being checked', async () => {
  const githubIntegration = {
    // This promise never settles, so the check is still pending at submission and the destination
    // has to come from `sourceStatus`.
    status: () => new Promise(() => {}),
    sourceStatus: async () => ({ success: true, status: { sourceProvider: 'github' } }),
  };
  vi.stubGlobal('DesktopBridge', { githubIntegration });
  const onCreate = vi.fn(async () => null);
  render(<StartProjectModal open onCancel={() => {}} onCreate={onCreate} />);
  screen.getByText('Checking online…');
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Shop' } });
  await act(async () => screen.getByRole('button', { name: 'Create Project' }).click());
  await vi.waitFor(() => expect(onCreate).toHaveBeenCalledWith('Shop', 'github'));
});

it('the dialog for new projects enables the option “Your GitHub” as soon as the connection to GitHub works', async () => {
  vi.useFakeTimers();
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  const known = { sourceProvider: 'vostrel', selected: 'app', projectCreation: { state: 'ready' } };
  const away = { connected: false, recovery: 'retry' };
  // Each request takes the next answer: a failure, then an account that isn't connected, then a
  // connected one, which would repeat for further calls.
  const status = vi
    .fn()
    .mockResolvedValueOnce({ success: false, error: 'Busy' })
    .mockResolvedValueOnce({ success: true, status: { ...known, app: away } })
    .mockResolvedValue({ success: true, status: { ...known, app: { connected: true } } });
  vi.stubGlobal('DesktopBridge', { githubIntegration: { status } });
  render(<StartProjectModal open onCancel={() => {}} onCreate={async () => null} />);
  const wait = () => act(() => vi.advanceTimersByTimeAsync(5000));
  const github = () => screen.getByRole<HTMLButtonElement>('radio', { name: 'Your GitHub' });
  // Lets the first request settle without moving the clock. Its failure leaves the dialog in the
  // checking state.
  await act(() => vi.advanceTimersByTimeAsync(0));
  screen.getByText('Checking online…');
  await wait();
  expect(github().disabled).toBe(true);
  await wait();
  expect(github().disabled).toBe(false);
  // Another five seconds pass, but the count stays at three: the polling ends once GitHub is
  // connected.
  await wait();
  expect(status).toHaveBeenCalledTimes(3);
});

it('if the name of a new project is already taken, the name field keeps that name for editing', async () => {
  // The flow is built with an empty object, so the steps below must get by without calling any of
  // its dependencies.
  const adding = new AddProjectFlow({} as ConstructorParameters<typeof AddProjectFlow>[0]);
  render(<AddProjectDialogs addProjectFlow={adding} desktopSetupPending={false} />);
  const name = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Project name' }).value;
  act(() => adding.question.publish({ kind: 'taken-name', name: 'Bakery' }));
  fireEvent.click(screen.getByRole('button', { name: 'Choose another name' }));
  expect(name()).toBe('Bakery');
  // Cancelling and starting afresh must drop the remembered name, or the next project would open
  // with “Bakery”.
  act(adding.cancel);
  act(adding.startNewProject);
  expect(name()).toBe('');
});
