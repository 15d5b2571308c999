/*
 * Tests that a new question answers the open one with false, so that no caller waits forever.
 */
import { expect, it } from 'vitest';
import { createConfirmationService } from './confirmation';

it('cancels an open confirmation when another one is requested', async () => {
  const { confirm, request } = createConfirmationService();
  const first = confirm('Archive 1 chat?', 'Archive');
  const second = confirm('Remove chat?');
  expect(await first).toBe(false);
  expect(request.getSnapshot()).toMatchObject({ message: 'Remove chat?', confirmLabel: 'Delete' });
  request.getSnapshot()?.answer(true);
  // Answering also clears the request, which closes the dialog.
  expect([await second, request.getSnapshot()]).toEqual([true, null]);
});
