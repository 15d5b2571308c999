/*
 * Tests undoable actions from scheduling to their end, using the real toasts and fake timers. An
 * action either runs once its toast closes or is undone, while unmounting drops it and a closing
 * window runs it at once. The two mocks are shared by the tests, so their calls are cleared before
 * each one.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Toaster, toast } from 'sonner';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { windowClosingChannels } from '../../../shared/channels/window-closing';
import { scheduleUndoableAction } from '../../services/action-snackbar';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { ActionSnackbar } from './action-snackbar';

/**
 * `ActionSnackbar` renders nothing itself, so the `Toaster` is needed for the message and its
 * button to appear.
 */
const window_ = (
  <>
    <Toaster />
    <ActionSnackbar />
  </>
);
const action = vi.fn();
const onUndo = vi.fn();
async function schedule() {
  let undo: ReturnType<typeof scheduleUndoableAction> | undefined;
  await act(async () => {
    undo = scheduleUndoableAction('Chat archived', action, onUndo);
  });
  return undo;
}
/**
 * The async variant also lets promises settle between timers, which the actions depend on.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

// The last two columns are the expected calls of `action` and `onUndo`. A dismissed message counts
// as accepted, so it gives 1 and 0.
it.each([
  ['the user clicks on Undo', () => fireEvent.click(screen.getByText('Undo')), 0, 1],
  ['the time has passed', () => {}, 1, 0],
  ['the message is dismissed', () => toast.dismiss(), 1, 0],
] as const)(
  'runs either an undoable action or its undo function, and only once, when %s',
  async (_, answer, runs, undoes) => {
    render(window_);
    const undo = await schedule();
    await pass(500);
    await act(async () => answer());
    await pass(10_000);
    expect(screen.queryByText('Chat archived')).toBeNull();
    // Undoing after the outcome is settled must not change the counts.
    await undo?.();
    expect([action.mock.calls.length, onUndo.mock.calls.length]).toEqual([runs, undoes]);
  },
);

it('an action that the user could still undo is canceled when the user signs out', async () => {
  const { unmount } = render(window_);
  await schedule();
  await pass(500);
  // Unmounting dismisses the toast too, but the component marks itself as unmounted first, so this
  // dismissal doesn't run the action as the user's would.
  unmount();
  await pass(1000);
  render(window_);
  await pass(500);
  expect(screen.queryByText('Chat archived')).toBeNull();
  await pass(10_000);
  expect(action).not.toHaveBeenCalled();
});

it('a delayed action that the user could still undo runs immediately when the window closes', async () => {
  const { answer, emit } = stubMainProcessBridge();
  onTestFinished(() => void vi.unstubAllGlobals());
  answer(windowClosingChannels.ready, () => {});
  render(window_);
  await schedule();
  // The event alone isn't enough: with false the action keeps waiting, and only true runs it.
  await act(async () => emit(windowClosingChannels.onClosing, false));
  expect(action).not.toHaveBeenCalled();
  await act(async () => emit(windowClosingChannels.onClosing, true));
  expect(action).toHaveBeenCalledOnce();
});

it('logs the error if an undoable action fails', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const refusal = new Error('no');
  action.mockRejectedValueOnce(refusal);
  render(window_);
  await schedule();
  await pass(10_000);
  expect(log).toHaveBeenCalledWith('Failed to complete delayed action:', refusal);
});
