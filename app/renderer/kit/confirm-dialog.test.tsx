/*
 * Checks the confirmation dialog in a rendered document: how its question is split, which controls
 * still close it while canceling is disabled, how the body is marked while dialogs are open, and
 * where the second press of a double click ends up. The tests change the dialog by rendering it
 * again with other props, since the caller decides whether it is open.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ConfirmDialog, splitAtFirstLineBreak } from './confirm-dialog';

// Unmounts what a test rendered, so that the next one doesn't find its dialogs in the same
// document.
afterEach(cleanup);

// Lines are trimmed and blank ones dropped. A text of nothing but white space has no lines left,
// so the heading is the unchanged text.
it.each([
  ['Remove chat?\n\n  For good. \nReally.', 'Remove chat?', 'For good.\nReally.'],
  ['Merge?', 'Merge?', ''],
  [' \n ', ' \n ', ''],
])('the question %j is split into heading and description', (title, heading, rest) => {
  expect(splitAtFirstLineBreak(title)).toEqual({ heading, rest });
});

it('a confirmation that can’t be canceled can still be closed with its third button', () => {
  const onCancel = vi.fn();
  const question = (cancelDisabled: boolean) => (
    <ConfirmDialog
      open
      title={'Publish?\nIt takes a minute.'}
      description=""
      cancelDisabled={cancelDisabled}
      secondaryActionLabel="Continue in the background"
      onCancel={onCancel}
      onConfirm={() => {}}
    />
  );
  const { rerender } = render(question(true));
  // The empty description is still a description, so the title's second line isn't shown in its
  // place.
  expect(screen.queryByText('It takes a minute.')).toBeNull();
  fireEvent.keyDown(document, { key: 'Escape' });
  fireEvent.click(screen.getByRole('button', { name: 'Close' }));
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(onCancel).not.toHaveBeenCalled();
  // No `onSecondaryAction` is passed, so this button calls `onCancel`, even though canceling is
  // disabled.
  fireEvent.click(screen.getByRole('button', { name: 'Continue in the background' }));
  expect(onCancel).toHaveBeenCalledOnce();

  rerender(question(false));
  fireEvent.keyDown(document, { key: 'Escape' });
  expect(onCancel).toHaveBeenCalledTimes(2);
});

it('the body keeps the class has-modal-open until all confirmation dialogs have closed', () => {
  const two = (first: boolean, second: boolean) =>
    [first, second].map((open, index) => (
      <ConfirmDialog
        key={String(index)}
        open={open}
        title="Sure?"
        onCancel={() => {}}
        onConfirm={() => {}}
      />
    ));
  const { rerender } = render(two(true, true));
  expect(document.body.dataset.modalCount).toBe('2');
  rerender(two(false, true));
  expect(document.body.dataset.modalCount).toBe('1');
  expect(document.body.className).toBe('has-modal-open');
  // With the last dialog closed, the count is removed rather than set to 0.
  rerender(two(false, false));
  expect(document.body.dataset.modalCount).toBeUndefined();
  expect(document.body.className).toBe('');
});

it('double-clicking a button of a confirmation doesn’t click the page behind it', () => {
  const reached = vi.fn();
  const draw = (open: boolean) => (
    <>
      <button type="button" onMouseDown={reached} onClick={reached} onDoubleClick={reached}>
        Beneath
      </button>
      <ConfirmDialog open={open} title="Sure?" onCancel={() => {}} onConfirm={() => {}} />
    </>
  );
  const { rerender } = render(draw(true));
  // `detail` is the number of clicks in a row. The dialog closes after the first, so the second,
  // with `detail` 2, hits the button beneath.
  fireEvent.click(screen.getByRole('button', { name: 'Delete' }), { detail: 1 });
  rerender(draw(false));
  const beneath = screen.getByRole('button', { name: 'Beneath' });
  for (const press of [fireEvent.mouseDown, fireEvent.click, fireEvent.dblClick]) {
    press(beneath, { detail: 2 });
  }
  expect(reached).not.toHaveBeenCalled();
  // A new press starts again at 1 and must get through.
  fireEvent.mouseDown(beneath, { detail: 1 });
  expect(reached).toHaveBeenCalledOnce();
});
