import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from './dialog';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

it.each([true, false])('takes the focus only in a window that has it: %s', (hasFocus) => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(hasFocus);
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
  expect(dialog.contains(document.activeElement)).toBe(hasFocus);
});
