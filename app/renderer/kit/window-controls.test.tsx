/*
 * Renders the window buttons with a fake window whose focus the test changes by hand, then checks
 * the group's data attributes and how often each action was called.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { WindowControls } from './window-controls';

afterEach(cleanup);

it('turns grey with the window and leaves full screen out where it is disabled', async () => {
  // Replaced by the component's own listener when it subscribes on mounting.
  let changeFocus = (_focused: boolean) => {};
  const family = {
    close: vi.fn(async () => {}),
    minimize: vi.fn(async () => {}),
    toggleMaximize: vi.fn(async () => false),
    // The failed query is ignored, so the window still counts as active below.
    isFocused: () => Promise.reject(new Error('gone')),
    onFocusChanged: (listener: typeof changeFocus) => {
      changeFocus = listener;
      return () => {};
    },
  };
  const { rerender } = render(<WindowControls controlled={family} />);
  const group = screen.getByRole('group', { name: 'Window controls' });

  await userEvent.hover(group);
  expect(group.dataset).toMatchObject({ hover: 'true', windowActive: 'true' });
  act(() => changeFocus(false));
  // Losing the focus also ends the hover, although the pointer never left.
  expect(group.dataset).toMatchObject({ hover: 'false', windowActive: 'false' });

  for (const name of ['Close', 'Minimize', 'Toggle full screen']) {
    await userEvent.click(screen.getByRole('button', { name }));
  }
  rerender(<WindowControls controlled={family} disableMaximize />);
  // The button is disabled now, so this click must not add a second call.
  await userEvent.click(screen.getByRole('button', { name: 'Toggle full screen' }));
  expect(family.close).toHaveBeenCalledOnce();
  expect(family.minimize).toHaveBeenCalledOnce();
  expect(family.toggleMaximize).toHaveBeenCalledOnce();
});
