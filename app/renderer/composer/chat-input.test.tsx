/*
 * Renders the composer with Testing Library and checks its effects from outside: what reaches
 * `onSubmit`, `onDraftChange` and the attachment callbacks, what the text field holds and which
 * element has the focus. Tests mount it through `composer`, act on it with `type`, `send`, `drop`
 * or direct events, and use `change` to re-render the same instance, so that state held inside the
 * component survives as it does on the real page. Several expectations read the return value of
 * `fireEvent`, which is false if a handler prevented the browser's default action.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { ComposerAttachment } from '../attachments/composer-attachment';

import { toast } from '../kit';
import { ChatInput } from './chat-input';
import type { ChatInputProps } from './chat-input-props';

// Uses the plain text field instead of the rich editor, which needs a real browser and has tests of its own.
vi.mock('./editor/prompt-editor', async () => {
  // Imported inside the factory because Vitest moves `vi.mock` above the file's imports, so a
  // statically imported binding could not be relied on here.
  const { PlainPromptField } = await import('./editor/plain-prompt-field');
  return { PromptEditor: PlainPromptField };
});

// Without unmounting, `getByRole` in the next test would find two text fields and throw. Tests
// that call `cleanup` themselves are unaffected, since a second call finds nothing mounted.
afterEach(cleanup);

/**
 * Looks the field up again on every call, so no test holds on to an element that a re-render has
 * replaced.
 */
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
const type = (value: string) => fireEvent.change(field(), { target: { value } });
const send = () => fireEvent.keyDown(field(), { key: 'Enter' });

function composer(props: Partial<ChatInputProps> = {}) {
  const onSubmit = vi.fn(async () => {});
  const onDraftChange = vi.fn();
  // Later spreads win: `more` overrides `props`, which overrides the two spies. A test that passes
  // its own `onSubmit` therefore must not expect calls on a default spy.
  const input = (more: Partial<ChatInputProps> = {}) => (
    <ChatInput
      onSubmit={onSubmit}
      onDraftChange={onDraftChange}
      sessionId="s"
      {...props}
      {...more}
    />
  );
  const { rerender } = render(input());
  // `change` merges with the properties given to `composer`, not with those of an earlier
  // `change`, so a property that was changed once falls back to its first value unless it is
  // passed again.
  return { onSubmit, onDraftChange, change: (more: typeof props) => rerender(input(more)) };
}

it('a changed initialDraft property appears in the text field without a call of onDraftChange', () => {
  const { onDraftChange, change } = composer({ initialDraft: 'old' });
  type('older');
  expect(onDraftChange).toHaveBeenLastCalledWith('older');
  // The page hands the typed text back as `initialDraft`. This echo must leave the field as it is,
  // while the unknown text “suggested” below replaces the content.
  change({ initialDraft: 'older' });
  expect(field().value).toBe('older');
  onDraftChange.mockClear();
  change({ initialDraft: 'suggested' });
  expect(field().value).toBe('suggested');
  expect(onDraftChange).not.toHaveBeenCalled();
});

it('puts a prompt that could not be sent back into the text field only once', async () => {
  const { onDraftChange, change } = composer({
    onSubmit: async () => {
      throw new Error('refused');
    },
  });
  type('again');
  // The asynchronous `act` waits until the rejected promise has been handled and the prompt is
  // back in the field.
  await act(async () => send());
  expect(field().value).toBe('again');
  // The page now echoes the restored draft. If the composer took it for new text, the prompt could
  // appear twice.
  change({ initialDraft: 'again' });
  expect(field().value).toBe('again');
  // The three calls are the typing, the clearing of the field on sending and the return of the
  // refused prompt.
  expect(onDraftChange.mock.calls.flat()).toEqual(['again', '', 'again']);
});

it('stops the turn when “Stop” is clicked, unless this is the second click of a double click on “Send”', async () => {
  const onCancel = vi.fn();
  composer({ showStopButton: true, onCancel });
  type('one');
  send();
  const stop = screen.getByRole('button', { name: /^Stop/ });
  // `detail` is the click count, so 2 stands for the second half of a double click that began just
  // before, when the prompt was sent.
  fireEvent.click(stop, { detail: 2 });
  expect(onCancel).not.toHaveBeenCalled();
  stop.focus();
  fireEvent.click(stop, { detail: 1 });
  expect(onCancel).toHaveBeenCalledOnce();
  // The stop button had the focus, but disappears when the turn ends, so the text field must get the focus.
  await vi.waitFor(() => expect(document.activeElement).toBe(field()));
});

it('ignores Enter while it is still held down from opening the chat in the search', () => {
  const { onSubmit } = composer();
  type('Half a thought');
  expect(fireEvent.keyDown(field(), { key: 'Enter', repeat: true })).toBe(false);
  expect(onSubmit).not.toHaveBeenCalled();
  send();
  expect(onSubmit).toHaveBeenCalledOnce();
  // Holding down Enter must not insert line breaks into the empty field.
  expect(fireEvent.keyDown(field(), { key: 'Enter', repeat: true })).toBe(false);
});

it('sends the prompt if “Send” is clicked right after the first letter was typed', () => {
  const { onSubmit } = composer();
  type('a');
  fireEvent.click(screen.getByRole('button', { name: 'Send message' }));
  expect(onSubmit).toHaveBeenCalledOnce();
});

it('sends a waiting prompt when the user leaves the chat, and keeps text that was typed later as the draft', async () => {
  const accept: (() => void)[] = [];
  // The promises stay open until the test calls the functions collected in `accept`, so the first
  // prompt counts as still being sent.
  const onSubmit = vi.fn(() => new Promise<void>((resolve) => accept.push(resolve)));
  const { onDraftChange, change } = composer({ onSubmit });
  type('one');
  send();
  change({ attachments: attached(1) });
  type('two');
  send();
  expect(onSubmit).toHaveBeenCalledOnce();
  // The field still begins with the waiting prompt “two”. On unmounting, that part is sent and the
  // rest, “, and thr”, becomes the draft.
  type('two, and thr');
  cleanup();
  expect(onSubmit).toHaveBeenLastCalledWith('two', expect.any(Number));
  expect(onDraftChange).toHaveBeenLastCalledWith(', and thr');
  onDraftChange.mockClear();
  for (const taken of accept) taken();
  // A timer runs after the pending promise callbacks, so a wrong resend or draft change caused by
  // the late acceptance would have happened by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(onSubmit).toHaveBeenCalledTimes(2);
  expect(onDraftChange).not.toHaveBeenCalled();
});

const files = (count: number) =>
  Array.from({ length: count }, (_, index) => new File(['x'], `${index}.txt`));
const drop = (dropped: File[]) =>
  fireEvent.drop(field(), { dataTransfer: { types: ['Files'], files: dropped } });
/**
 * `_localId` equals the file name, so `attached(2)?.slice(1)` is the list after “0.txt” was
 * removed, with “1.txt” keeping its identity.
 */
const attached = (count: number): ChatInputProps['attachments'] =>
  files(count).map(({ name, size }) => ({
    _localId: name,
    filename: name,
    size,
    mime_type: '',
    status: 'ready',
    uploaded_at: '',
  }));

it('a message recalled from the queue is saved as the draft if the text field has disappeared in the meantime', async () => {
  const { onDraftChange } = composer({ onRecallQueuedMessage: async () => 'from the queue' });
  fireEvent.keyDown(field(), { key: 'ArrowUp' });
  // Unmounts before the recalled message arrives, because its promise can't resolve within this
  // synchronous code. The text must then go to the draft, as there is no field left.
  cleanup();
  await vi.waitFor(() => expect(onDraftChange).toHaveBeenLastCalledWith('from the queue'));
});

it('pressing Enter in an empty prompt field sends nothing and shows no message', async () => {
  const { onSubmit } = composer();
  const isLeftToField = send();
  expect(isLeftToField).toBe(false);
  expect(toast.getToasts()).toEqual([]);
  expect(onSubmit).not.toHaveBeenCalled();
});

it('shows why Enter doesn’t send the prompt while an attachment is uploading', async () => {
  // `attached` may return undefined by its type, which makes the spread fields optional and
  // requires the cast below.
  const file = { ...attached(1)?.[0], status: 'uploading' } as const;
  const { onSubmit } = composer({ attachments: [file as ComposerAttachment] });
  type('Read it');
  await act(async () => send());
  const title = expect.stringMatching(/^Wait for attachments to finish processing/);
  expect(toast.getToasts()).toMatchObject([{ title }]);
  expect(onSubmit).not.toHaveBeenCalled();
  expect(field().value).toBe('Read it');
});

it("the message field rejects files beyond the maximum number, and all files while the agent is waiting for the user's answer", () => {
  const onFilesSelected = vi.fn(() => true);
  const { change } = composer({ onFilesSelected, attachments: attached(19) });
  drop(files(3));
  // With 19 attachments there is room for one more up to 20, so of three dropped files just
  // “0.txt” is passed on.
  expect(onFilesSelected.mock.lastCall).toMatchObject([[{ name: '0.txt' }], undefined]);
  change({ attachments: attached(20) });
  drop(files(1));
  expect(onFilesSelected).toHaveBeenCalledOnce();
  // This brings back the 19 attachments from the start. One file would fit again, so the refusal
  // here comes from the open question and not from the limit.
  change({ sendFacts: { isQuestionOpen: true } });
  drop(files(1));
  expect(onFilesSelected).toHaveBeenCalledOnce();
});

it('focuses the text field after files were chosen', async () => {
  composer({ onFilesSelected: () => true });
  screen.getByRole('button', { name: 'Attach file' }).focus();
  const chooser = document.querySelector('input[type="file"]');
  if (chooser) fireEvent.change(chooser);
  await vi.waitFor(() => expect(document.activeElement).toBe(field()));
});

it('keeps the focus in the text field while attachments are removed with the mouse', () => {
  composer({ attachments: attached(2), onRemoveAttachment: () => {} });
  const [remove] = screen.getAllByRole('button', { name: /^Remove/ });
  // A prevented mousedown means that the browser doesn't move the focus to the button.
  expect(remove && fireEvent.mouseDown(remove)).toBe(false);
});

it('removes only one attachment on a double click, although the next one moves into its place', () => {
  const onRemoveAttachment = vi.fn();
  const { change } = composer({ attachments: attached(2), onRemoveAttachment });
  const press = (detail: number) => {
    const [remove] = screen.getAllByRole('button', { name: /^Remove/ });
    fireEvent.click(remove as HTMLElement, { detail });
  };
  press(1);
  // Plays the page's part, since the spy removes nothing. The second press now hits the button of
  // “1.txt”, which has moved up.
  change({ attachments: attached(2)?.slice(1) });
  press(2);
  expect(onRemoveAttachment).toHaveBeenCalledOnce();
});

it('focuses the next attachment after one was removed by keyboard, and the text field after the last one', () => {
  const { change } = composer({ attachments: attached(2), onRemoveAttachment: () => {} });
  const [remove] = screen.getAllByRole('button', { name: /^Remove/ });
  act(() => remove?.focus());
  change({ attachments: attached(2)?.slice(1) });
  const next = document.activeElement as HTMLElement;
  // Accepts any focused element within the remaining chip, not just its remove button.
  expect(screen.getByRole('button', { name: /^Remove/ }).parentElement?.contains(next)).toBe(true);
  change({ attachments: [] });
  expect(document.activeElement).toBe(field());
  // New attachments must not take the focus away from the text field.
  change({ attachments: attached(2) });
  expect(document.activeElement).toBe(field());
});

/**
 * Imitates the parts of the clipboard that the paste handler reads. Pictures appear in `items` and
 * not in `files`, and `getData` returns the text whatever format is asked for.
 */
const clipboard = (text: string, images: File[] = []) => ({
  clipboardData: {
    getData: () => text,
    types: text ? ['text/plain'] : [],
    files: [],
    items: [
      ...(text ? [{ kind: 'string', type: 'text/plain' }] : []),
      ...images.map((image) => ({ kind: 'file', type: image.type, getAsFile: () => image })),
    ],
  },
});
const picture = new File(['x'], 'a.png', { type: 'image/png' });

// The columns are the case, the clipboard, the names of the files taken and whether the browser
// still inserts the text. The limit is exact: 1999 characters stay text, 2000 become a file.
it.each([
  ['a short text', clipboard('x'.repeat(1999)), [], true],
  ['a long text', clipboard('x'.repeat(2000)), ['Pasted text.txt'], false],
  ['a picture', clipboard('', [picture]), ['a.png'], false],
  ['a picture with a short text', clipboard('x', [picture]), ['a.png'], true],
])('handles pasting %s', (_, data, names, isTextPasted) => {
  const taken: string[] = [];
  // `push` returns the new length of `taken`, so the comparison yields true and the files count as
  // accepted.
  composer({ onFilesSelected: (given) => taken.push(...given.map(({ name }) => name)) > 0 });
  expect(fireEvent.paste(field(), data)).toBe(isTextPasted);
  expect(taken).toEqual(names);
});

// The page may answer with a plain false or a rejected promise, and the text must survive both.
it.each([
  ['refuses', () => false],
  ['fails', () => Promise.reject(new Error('full'))],
])('keeps a long pasted text in the field if the page %s its file', async (_, onFilesSelected) => {
  composer({ onFilesSelected, initialDraft: 'Look:' });
  const text = 'x'.repeat(2000);
  await act(async () => void fireEvent.paste(field(), clipboard(text)));
  // The text is added after the existing draft, separated by an empty line.
  expect(field().value).toBe(`Look:\n\n${text}`);
});
