/*
 * Tests useCodeBackupControls through the controls it returns, with a stubbed DesktopBridge and
 * fake timers. The helper open runs the hook in one render and draws its result in another, so a
 * change reaches the screen only after a further draw. Its rerender, tell and wait functions do
 * both steps: they change the inputs, report a backup state or let time pass, and then draw. The
 * tests mostly count the calls to the bridge and look up buttons by their text.
 */
import { act, cleanup, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type {
  CustodyStateChange,
  ManagedCustodyState,
} from '../../../features/project-source/contract/custody';
import type { Project } from '../../services/cloud/projects/project';
import { type CodeBackupInputs, useCodeBackupControls } from './use-code-backup';

/**
 * Vitest moves vi.mock above the imports, so the function that its factory uses has to be hoisted
 * as well.
 */
const showSupportChat = vi.hoisted(() => vi.fn());
vi.mock('../../services/support-chat/support-chat', () => ({
  isSupportChatEnabled: () => true,
  showSupportChat,
}));

// The fake clock also controls Date.now, so a text such as "4 min ago" depends only on the seconds
// passed to wait.
beforeEach(() => void vi.useFakeTimers());
// Unmounts first, while the fake timers and the stubbed bridge that the hook's effects used are
// still in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const project = { id: 'proj_1', path: '/p', access_role: 'owner' } as Project;

/**
 * Mounts the hook with the inputs of a project that qualifies for backups. Tests override single
 * inputs through facts, and the answer of the probe through route.
 */
async function open(facts: Partial<CodeBackupInputs> = {}, route = 'forge') {
  // Does nothing until the hook subscribes and the bridge stub stores its listener here.
  let tell: (change: CustodyStateChange) => void = () => {};
  const custodyProbe = vi.fn(async () => ({
    success: true,
    route,
    existingGitHubRepo: null,
    ghAccount: null as string | null,
  }));
  const custodyRequestBackup = vi.fn(async () => ({ success: true }));
  vi.stubGlobal('DesktopBridge', {
    custodyProbe,
    custodyRequestBackup,
    custodyGetState: async () => ({ kind: 'idle' }),
    onCustodyStateChanged(listener: typeof tell) {
      tell = listener;
      return () => {};
    },
  });
  const initialProps = {
    project,
    conversationId: 'chat',
    runsOnThisDevice: true,
    isAgentBusy: false,
    areGitActionsDisabled: false,
    chatPath: null,
    onProjectUpdated() {},
    onNotice() {},
    onOpenGitHubSettings() {},
    onAskAgent() {},
    describeChat: () => ({}),
    ...facts,
  };
  const hook = renderHook((inputs: CodeBackupInputs) => useCodeBackupControls(inputs), {
    initialProps,
  });
  const shown = render(null);
  const draw = () => shown.rerender(hook.result.current);
  // Lets the promises of the probe and of the first state settle, so that tests start after the
  // hook's initial work.
  await act(async () => {});
  draw();
  return {
    custodyProbe,
    custodyRequestBackup,
    async rerender(changes: Partial<CodeBackupInputs>) {
      // The changes are applied to the initial inputs, not to those of an earlier rerender, so a
      // test must repeat any change that it wants to keep.
      await act(async () => hook.rerender({ ...initialProps, ...changes }));
      draw();
    },
    async tell(state: ManagedCustodyState, projectId = project.id) {
      await act(async () => tell({ projectId, state }));
      draw();
    },
    async wait(seconds: number) {
      // The async variant also lets promises settle between timers, which a request started by a
      // timer needs.
      await act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
      draw();
    },
  };
}

it('backs up the project when a chat opens and when the user clicks the button, but not while an agent is running', async () => {
  const { custodyRequestBackup, rerender, tell, wait } = await open();
  // This first request comes from opening the chat alone, as nothing has been clicked yet.
  expect(custodyRequestBackup).toHaveBeenCalledExactlyOnceWith({
    projectId: project.id,
    projectPath: '/p',
    conversationId: 'chat',
  });
  await tell({ kind: 'backed-up', at: Date.now(), excluded: 0 });
  // A state of another project must be ignored. Otherwise the label would change to "Backing up…"
  // and the next line wouldn't find its button.
  await tell({ kind: 'working' }, 'proj_2');
  screen.getByRole('button', { name: 'Backed up · just now' }).click();
  expect(custodyRequestBackup).toHaveBeenCalledTimes(2);
  await wait(240);
  screen.getByText('Backed up · 4 min ago');

  // The button remains on screen while the agent is busy, but a click on it must not add a third
  // request.
  await rerender({ isAgentBusy: true });
  screen.getByRole('button').click();
  expect(custodyRequestBackup).toHaveBeenCalledTimes(2);
});

it("a project is backed up after a retry if checking the project's git remote fails at first", async () => {
  const { custodyProbe, custodyRequestBackup, rerender, wait } = await open();
  // Only the next probe fails. Later ones fall back to the successful answer defined in open.
  custodyProbe.mockResolvedValueOnce({ success: false } as never);
  const moved = { ...project, path: '/moved' };
  await rerender({ project: moved });
  expect(custodyRequestBackup).toHaveBeenCalledTimes(1);
  await wait(60);
  const request = { projectId: project.id, projectPath: moved.path, conversationId: 'chat' };
  expect(custodyRequestBackup).toHaveBeenLastCalledWith(request);
  // One probe ran on opening, one failed after the move, and one succeeded as the retry within the
  // minute.
  expect(custodyProbe).toHaveBeenCalledTimes(3);
});

it('retries a failed backup after increasing delays, and begins with the shortest delay again after a success', async () => {
  const { custodyRequestBackup, tell, wait } = await open();
  const failed = { kind: 'failed', reason: 'offline', willRetry: true } as const;
  // The delay doubles from 15 to 240 seconds. Doubling again would give 480, but it stays at 300
  // from there on.
  const delays = [15, 30, 60, 120, 240, 300, 300];
  for (const [count, delay] of delays.entries()) {
    await tell({ ...failed });
    await wait(delay - 1);
    // Opening the chat made one request and each earlier round added one. In the first round, that
    // is 1 request up to second 14 and 2 at second 15.
    expect(custodyRequestBackup).toHaveBeenCalledTimes(count + 1);
    await wait(1);
    expect(custodyRequestBackup).toHaveBeenCalledTimes(count + 2);
    // A backup that has merely started must not reset the delay, which is why the delays in the
    // list keep growing.
    await tell({ kind: 'working' });
  }
  await tell({ kind: 'backed-up', at: Date.now(), excluded: 0 });
  await tell({ ...failed });
  await wait(15);
  // The count is 9: one request on opening, seven in the loop, and one 15 seconds after the
  // failure that followed the success.
  expect(custodyRequestBackup).toHaveBeenCalledTimes(delays.length + 2);
  expect(screen.queryByRole('button', { name: 'Contact support' })).toBeNull();
  await tell({ ...failed, willRetry: false });
  screen.getByRole('button', { name: 'Contact support' }).click();
  expect(showSupportChat).toHaveBeenCalledOnce();
  // Without willRetry, even an hour brings no further request. Only the click on "Retry" below
  // does.
  await wait(3600);
  expect(custodyRequestBackup).toHaveBeenCalledTimes(delays.length + 2);
  screen.getByRole('button', { name: 'Retry' }).click();
  expect(custodyRequestBackup).toHaveBeenCalledTimes(delays.length + 3);
});

// The last column is the expected number of probes. It is 0 where the inputs alone rule out a
// backup, and 1 where only the probed route does.
it.each<[string, Partial<CodeBackupInputs>, string, number]>([
  [
    'that is stored on GitHub',
    { project: { ...project, repository_full_name: 'ann/p' } },
    'forge',
    0,
  ],
  ['that belongs to another user', { project: { ...project, access_role: 'member' } }, 'forge', 0],
  ['whose chat works on another computer', { runsOnThisDevice: false }, 'forge', 0],
  ['that is stored only on this computer', {}, 'local', 1],
])('requests no backup of a project %s', async (_, facts, route, probes) => {
  const { custodyProbe, custodyRequestBackup, tell } = await open(facts, route);
  await tell({ kind: 'backed-up', at: Date.now(), excluded: 0 });
  expect(custodyProbe).toHaveBeenCalledTimes(probes);
  expect(custodyRequestBackup).not.toHaveBeenCalled();
  // A project on GitHub has a sync button in this place. In the other cases there is no button at
  // all, so the text is undefined although a finished backup was reported.
  const sync = facts.project?.repository_full_name ? 'Sync GitHub' : undefined;
  expect(screen.queryByRole('button')?.textContent).toBe(sync);
});

it("a “Connect GitHub” button opens the GitHub settings as long as the user isn't signed in to GitHub", async () => {
  const onOpenGitHubSettings = vi.fn();
  const { custodyProbe, wait } = await open({ onOpenGitHubSettings }, 'prompt-gh');
  screen.getByRole('button', { name: 'Connect GitHub' }).click();
  expect(onOpenGitHubSettings).toHaveBeenCalledOnce();
  const found = { success: true, route: 'github', existingGitHubRepo: null, ghAccount: 'ann' };
  custodyProbe.mockResolvedValue(found);
  // Returning to the window makes the hook probe again, which is how it notices the new GitHub
  // account.
  await act(async () => void window.dispatchEvent(new FocusEvent('focus')));
  // Lets no time pass, but draws the hook's new result, which the act call above doesn't do.
  await wait(0);
  screen.getByRole('button', { name: 'Sync GitHub' });
});
