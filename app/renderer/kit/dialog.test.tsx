/*
 * Checks where the focus goes when a dialog opens and closes while its window is in the
 * background. The mocked `document.hasFocus` plays the background window, and a `focus` event on
 * `window` plays the user's return.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from './dialog';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

it('a dialog that opens in a background window takes the focus when the user returns to the window', () => {
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  render(
    <Dialog>
      <DialogTrigger>Open</DialogTrigger>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Settings</DialogTitle>
      </DialogContent>
    </Dialog>,
  );
  const trigger = screen.getByRole('button', { name: 'Open' });
  trigger.focus();
  fireEvent.click(trigger);
  const dialog = screen.getByRole('dialog', { name: 'Settings' });
  // The dialog is already rendered here, but the focus stays on the trigger until the window has
  // the focus again.
  expect(document.activeElement).toBe(trigger);
  hasFocus.mockReturnValue(true);
  fireEvent.focus(window);
  expect(dialog.contains(document.activeElement)).toBe(true);

  hasFocus.mockReturnValue(false);
  fireEvent.click(screen.getByRole('button', { name: 'Close' }));
  expect(document.activeElement).not.toBe(trigger);
  hasFocus.mockReturnValue(true);
  fireEvent.focus(window);
  expect(document.activeElement).toBe(trigger);
});
