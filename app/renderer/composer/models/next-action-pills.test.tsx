/*
 * Checks that suggestions are locked while one is being sent, unlocked even if sending fails, and
 * kept in the page while their section closes.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { NextActionPills } from './next-action-pills';

afterEach(cleanup);

it('ignores clicks on other suggested prompts while one is being sent', async () => {
  // Does nothing until the first click calls `onSelect`, which replaces it with a function that
  // rejects the pending promise.
  let settle = () => {};
  const onSelect = vi.fn(
    () =>
      new Promise<void>((_resolve, reject) => {
        settle = () => reject(new Error('Refused'));
      }),
  );
  const actions = ['Test', 'Review'].map((label) => ({
    id: label,
    label,
    prompt: label,
    turnId: 'turn',
    hints: null,
  }));
  const page = render(<NextActionPills actions={actions} onSelect={onSelect} />);
  await userEvent.click(screen.getByRole('button', { name: 'Test' }));
  await userEvent.click(screen.getByRole('button', { name: 'Review' }));
  expect(onSelect.mock.calls).toEqual([[actions[0]]]);
  settle();
  await waitFor(() =>
    expect(screen.getByRole('button', { name: 'Review' }).getAttribute('aria-disabled')).toBeNull(),
  );
  // Without actions, the last pills stay rendered, but inside an inert section that can't be used.
  page.rerender(<NextActionPills actions={[]} onSelect={onSelect} />);
  expect(screen.getByText('Test').closest('[inert]')).toBeTruthy();
});
