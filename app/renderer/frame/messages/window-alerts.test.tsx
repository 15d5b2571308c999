/*
 * Checks how waiting alerts are shown in the window. Alerts come one at a time, with the first
 * line as heading and the rest as text below, and those still waiting are dropped when the
 * component unmounts. Neither an alert nor a confirmation question may open or take the focus
 * while the user types.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { showAlert } from '../../services/show-alert';
import { PendingConfirmationDialog } from './confirm-request-dialog';
import { createConfirmationService } from './confirmation';
import { WindowAlerts } from './window-alerts';

afterEach(cleanup);

const heading = () => screen.queryByRole('heading')?.textContent;

it('shows one alert after another, and discards them when the user signs out', () => {
  const { unmount } = render(<WindowAlerts />);
  act(() => {
    showAlert('Could not rename.\nThe title is too long.');
    showAlert('Could not remove.');
    showAlert('Could not remove.');
  });
  expect(heading()).toBe('Could not rename.');
  expect(screen.getByText('The title is too long.')).toBeTruthy();
  fireEvent.click(screen.getByRole('button', { name: 'OK' }));
  expect(heading()).toBe('Could not remove.');
  // One of the two equal alerts is still queued behind the visible one here, so the new render
  // would show a heading if unmounting left the queue alone.
  unmount();
  render(<WindowAlerts />);
  expect(heading()).toBeUndefined();
});

it.each([
  ['a message', () => showAlert('Could not archive.')],
  ['a question', (ask: (question: string) => unknown) => void ask('Archive 1 chat?')],
])('%s waits until the user has stopped typing', (_, come) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const confirmation = createConfirmationService();
  render(
    <>
      <textarea />
      <WindowAlerts />
      <PendingConfirmationDialog confirmation={confirmation} />
    </>,
  );
  const field = screen.getByRole('textbox');
  field.focus();
  const type = () => fireEvent(field, new InputEvent('beforeinput', { bubbles: true }));
  type();
  act(() => come(confirmation.confirm));
  // Twenty steps of 200 ms make 4 seconds of typing, without a longer pause between two key
  // presses.
  for (let letter = 0; letter < 20; letter++) {
    act(() => vi.advanceTimersByTime(200));
    type();
  }
  expect(heading()).toBeUndefined();
  expect(document.activeElement).toBe(field);
  act(() => vi.advanceTimersByTime(5000));
  expect(heading()).toMatch(/archive/i);
  expect(document.activeElement).not.toBe(field);
});
