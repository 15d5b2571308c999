/*
 * Checks what happens to the user's typing and focus while `ChatPageTransition` replaces one chat
 * page by another. Most tests draw a first page, switch to a session whose content suspends, act
 * on the "Next chat" field that collects the typing meanwhile, and then let the page finish. They
 * expect the text to reach the new message field, be submitted, or go to the callback that stores
 * it. The focus must follow to the new page, but not if the user has moved it elsewhere or is in a
 * dialog.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { use } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { ChatInput } from '../composer/chat-input';
import { AppModal } from '../kit';
import type { TypeAheadText } from '../kit/early-input';
import { createFocusRestorePoint, returnFocusTo } from '../kit/focus-place';
import { ChatPageTransition } from './page-switcher';

// Replaces the editor, which needs a real browser, by the plain text field that is shown until the editor has loaded.
vi.mock('../composer/editor/prompt-editor', async () => {
  // Imported inside the factory, because Vitest moves `vi.mock` above the file's own imports.
  const { PlainPromptField } = await import('../composer/editor/plain-prompt-field');
  return { PromptEditor: PlainPromptField };
});

afterEach(cleanup);

/**
 * Suspends until the promise resolves. The deferred render of the page can't finish before that,
 * so a test can hold the page in its loading state for as long as it needs.
 */
function Slow({ until }: { until: Promise<void> }) {
  use(until);
  return null;
}

// With an empty draft, the two prompts finished with Enter are submitted in order, and the
// unfinished text stays in the field. With the draft 'Begun', nothing is submitted: draft, prompts
// and unfinished text are joined with a blank line between them.
it.each([
  [{ draft: '', sent: ['Bake a cake', 'Bake a pie'], left: 'and a bread' }],
  [{ draft: 'Begun', sent: [], left: 'Begun\n\nBake a cake\n\nBake a pie\n\nand a bread' }],
])(
  "prompts typed while a chat page is loading are sent afterwards, or added to the chat's draft if there is one: %o",
  async (expected) => {
    const onSubmit = vi.fn(async () => {});
    // The `key` mounts a new message field for each session, as the draft and the typed text
    // belong to one chat.
    const page = (session: string, until: Promise<void>) => (
      <ChatPageTransition chatSessionKey={session} focusesTextFieldOnOpen placeholder="Skeleton">
        <ChatInput key={session} onSubmit={onSubmit} initialDraft={expected.draft} />
        <Slow until={until} />
      </ChatPageTransition>
    );
    // The first page must be complete before the switch, because the placeholder covers an old
    // page only if there is one.
    const { rerender } = await act(async () => render(page('one', Promise.resolve())));
    expect(screen.queryByText('Skeleton')).toBeNull();

    // Hands the promise's `resolve` to the test, which thereby decides when the page has loaded.
    let draw = () => {};
    const drawn = new Promise<void>((resolve) => {
      draw = resolve;
    });
    await act(async () => rerender(page('two', drawn)));
    // `getByText` throws if nothing matches, so this line is a check too.
    screen.getByText('Skeleton');
    const typeAheadField = screen.getByRole('textbox', { name: 'Next chat' });
    // The old page is still mounted, but `aria-hidden`, so its field is found with a selector and
    // not by its role. Focusing it must send the focus on to the type-ahead field.
    document.querySelector<HTMLElement>('.late-page textarea')?.focus();
    expect(document.activeElement).toBe(typeAheadField);
    // Enter adds the field's value to the submitted prompts and empties the field, so each turn
    // starts with an empty one.
    for (const prompt of ['Bake a cake', 'Bake a pie']) {
      fireEvent.change(typeAheadField, { target: { value: prompt } });
      fireEvent.keyDown(typeAheadField, { key: 'Enter' });
    }
    fireEvent.change(typeAheadField, { target: { value: 'and a bread' } });

    await act(async () => draw());
    // Waits for one more task, so that prompts submitted only after the page has rendered are
    // counted as well.
    await act(() => new Promise((resolve) => setTimeout(resolve)));
    expect(onSubmit.mock.calls.map(([text]: unknown[]) => text)).toEqual(expected.sent);
    const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
    expect(field.value).toBe(expected.left);
  },
);

it('sends a prompt that the user began in the search and finished while the chat page was loading', async () => {
  const onSubmit = vi.fn(async () => {});
  // One prompt is already finished and a second one has just been begun, before the page is
  // rendered for the first time.
  const typedBefore = { current: { submittedPrompts: ['Bake a cake'], unsubmittedText: 'Bake' } };
  let draw = () => {};
  const drawn = new Promise<void>((resolve) => {
    draw = resolve;
  });
  await act(async () =>
    render(
      <ChatPageTransition
        chatSessionKey="one"
        focusesTextFieldOnOpen={false}
        typeAheadText={typedBefore}
        placeholder="Skeleton"
      >
        <ChatInput onSubmit={onSubmit} />
        <Slow until={drawn} />
      </ChatPageTransition>,
    ),
  );
  // The page moves the text into its type-ahead field as soon as it starts loading, and clears the
  // ref so that the same text can't be inserted twice.
  expect(typedBefore.current).toBeNull();
  const typeAheadField = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Next chat' });
  // The field already holds 'Bake', so this makes it 'Bake a pie', which Enter then puts after
  // 'Bake a cake'.
  fireEvent.change(typeAheadField, { target: { value: `${typeAheadField.value} a pie` } });
  fireEvent.keyDown(typeAheadField, { key: 'Enter' });
  fireEvent.change(typeAheadField, { target: { value: 'and a bread' } });
  await act(async () => draw());
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  expect(onSubmit.mock.calls.map(([text]: unknown[]) => text)).toEqual([
    'Bake a cake',
    'Bake a pie',
  ]);
  expect(screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' }).value).toBe(
    'and a bread',
  );
});

it.each([
  [{ draft: '', sent: ['Bake a cake', 'Bake a pie'], left: 'and a bread' }],
  [{ draft: 'Begun', sent: [], left: 'Begun\n\nBake a cake\n\nBake a pie\n\nand a bread' }],
])(
  "prompts typed in the search dialog while the chosen chat is loading are sent to the chat, or added to the chat's draft if there is one: %o",
  async (expected) => {
    const onSubmit = vi.fn(async () => {});
    const typeAheadText: { current: TypeAheadText | null } = { current: null };
    // Only the request number changes between the two renders. The session stays drawn, so there
    // is no type-ahead field, and the text has to go directly to the mounted message field.
    const page = (focusRequest: number) => (
      <ChatPageTransition
        chatSessionKey="one"
        focusesTextFieldOnOpen={false}
        focusRequestNumber={focusRequest}
        typeAheadText={typeAheadText}
        placeholder="Skeleton"
      >
        <ChatInput onSubmit={onSubmit} initialDraft={expected.draft} />
      </ChatPageTransition>
    );
    const { rerender } = await act(async () => render(page(1)));
    // Changing a ref renders nothing. The page reads the text when the higher request number
    // arrives, so it must be set before that.
    typeAheadText.current = {
      submittedPrompts: ['Bake a cake', 'Bake a pie'],
      unsubmittedText: 'and a bread',
    };
    await act(async () => rerender(page(2)));
    await act(() => new Promise((resolve) => setTimeout(resolve)));
    expect(onSubmit.mock.calls.map(([text]: unknown[]) => text)).toEqual(expected.sent);
    const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
    expect(field.value).toBe(expected.left);
    expect(typeAheadText.current).toBeNull();
  },
);

it('saves text that was typed for a chat if the user leaves before the chat page has loaded', async () => {
  const kept: string[] = [];
  const page = (session: string) => (
    <ChatPageTransition
      chatSessionKey={session}
      focusesTextFieldOnOpen
      placeholder="Skeleton"
      storeTextTypedWhileLoading={(text) => kept.push(`${session}: ${text}`)}
    >
      <Slow until={session === 'one' ? drawn : never} />
    </ChatPageTransition>
  );
  const drawn = Promise.resolve();
  // Never resolves, so the sessions 'two' and 'three' can only be left while they are loading.
  const never = new Promise<void>(() => {});
  const { rerender, unmount } = await act(async () => render(page('one')));
  // Looks the field up at each call, because every session that loads gets a new type-ahead field.
  const write = (value: string) =>
    fireEvent.change(screen.getByRole('textbox', { name: 'Next chat' }), { target: { value } });
  await act(async () => rerender(page('two')));
  write('Bake a cake');
  fireEvent.keyDown(screen.getByRole('textbox', { name: 'Next chat' }), { key: 'Enter' });
  write('and a bread');
  await act(async () => rerender(page('three')));
  // The text goes to the callback of session 'two', although 'three' is rendered by now, because
  // the callback is remembered together with the session it was given for. Submitted and
  // unfinished text arrive as one string.
  expect(kept).toEqual(['two: Bake a cake\n\nand a bread']);

  // Reloading the page fires both `beforeunload` and `pagehide`, but the text must be stored only once.
  write('Eat it');
  for (const end of ['beforeunload', 'pagehide']) fireEvent(window, new Event(end));
  await act(async () => rerender(page('one')));
  // The first event has emptied the typed text, so neither the second event nor the return to
  // 'one' finds anything to store. `slice(1)` skips the entry checked above.
  expect(kept.slice(1)).toEqual(['three: Eat it']);

  // Unmounting the component must also store the text that the user has typed.
  await act(async () => rerender(page('two')));
  write('And another one');
  unmount();
  expect(kept.slice(2)).toEqual(['two: And another one']);
});

it('text typed while a chat page is loading is saved if the loaded page has no message field', async () => {
  const keepText = vi.fn();
  const page = (session: string, until: Promise<void>) => (
    <ChatPageTransition
      chatSessionKey={session}
      focusesTextFieldOnOpen
      placeholder="Skeleton"
      storeTextTypedWhileLoading={keepText}
    >
      <Slow until={until} />
    </ChatPageTransition>
  );
  const { rerender } = await act(async () => render(page('one', Promise.resolve())));
  let draw = () => {};
  const drawn = new Promise<void>((resolve) => {
    draw = resolve;
  });
  await act(async () => rerender(page('two', drawn)));
  const typeAheadField = screen.getByRole('textbox', { name: 'Next chat' });
  fireEvent.change(typeAheadField, { target: { value: 'Bake a cake' } });
  await act(async () => draw());
  // Nothing in the loaded page has taken the text, so it is still there when the switch completes
  // and is passed to the callback instead of being lost.
  expect(keepText.mock.calls).toEqual([['Bake a cake']]);
});

it('moves the focus to the message field on request, unless the user is in a dialog', async () => {
  const page = (session: string, focusRequest: number, isAsking = false) => (
    <>
      <button type="button">Chat</button>
      <AppModal open={isAsking}>
        <button type="button">OK</button>
      </AppModal>
      <ChatPageTransition
        chatSessionKey={session}
        focusesTextFieldOnOpen={false}
        focusRequestNumber={focusRequest}
        placeholder="Skeleton"
      >
        <ChatInput key={session} onSubmit={async () => {}} />
      </ChatPageTransition>
    </>
  );
  const { rerender } = await act(async () => render(page('one', 0)));
  const chat = screen.getByRole('button', { name: 'Chat' });
  // A function, because each session mounts a message field of its own.
  const field = () => screen.getByRole('textbox', { name: 'Message' });

  chat.focus();
  // Without a new request number, the switch must leave the focus on the button, which is outside
  // of the page.
  await act(async () => rerender(page('two', 0)));
  expect(document.activeElement).toBe(chat);
  // Here the request comes together with a new session, so the focus first goes to the type-ahead
  // field and from there to the loaded page.
  await act(async () => rerender(page('three', 1)));
  expect(document.activeElement).toBe(field());
  chat.focus();
  // The same session with a higher number: the page is already drawn, and its message field is
  // focused directly.
  await act(async () => rerender(page('three', 2)));
  expect(document.activeElement).toBe(field());

  await act(async () => rerender(page('three', 2, true)));
  const ok = screen.getByRole('button', { name: 'OK' });
  ok.focus();
  // Both the session and the number change, but a focus inside of an open dialog outranks the
  // request.
  await act(async () => rerender(page('four', 3, true)));
  expect(document.activeElement).toBe(ok);
});

it('moves the focus to the message field when the user types a letter outside of other fields', async () => {
  const page = (isAsking: boolean) => (
    <>
      <AppModal open={isAsking}>
        <p>Sure?</p>
      </AppModal>
      <ChatPageTransition
        chatSessionKey="one"
        focusesTextFieldOnOpen={false}
        placeholder="Skeleton"
      >
        <ChatInput onSubmit={async () => {}} />
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
        <pre tabIndex={0}>Code</pre>
        <button type="button">Copy</button>
        <input aria-label="Name" />
      </ChatPageTransition>
    </>
  );
  const { rerender } = await act(async () => render(page(false)));
  const field = screen.getByRole('textbox', { name: 'Message' });
  // Takes the focus away first, so that each check starts without the result of the previous one.
  // Without a `place`, the key press goes to the document's body.
  const hasFocusAfter = (init: KeyboardEventInit, place: HTMLElement | null = null) => {
    (document.activeElement as HTMLElement).blur();
    place?.focus();
    fireEvent.keyDown(document.activeElement as Element, init);
    return document.activeElement === field;
  };
  expect(hasFocusAfter({ key: 'a' })).toBe(true);
  // Code and button can have the focus but have no use for a letter, so the message field takes
  // it. The "Name" input below uses letters itself and keeps the focus.
  expect(hasFocusAfter({ key: 'a' }, screen.getByText('Code'))).toBe(true);
  expect(hasFocusAfter({ key: 'a' }, screen.getByRole('button', { name: 'Copy' }))).toBe(true);
  expect(hasFocusAfter({ key: 'a' }, screen.getByRole('textbox', { name: 'Name' }))).toBe(false);
  // Ctrl+C enters no text, and a space is left to the browser, which scrolls or presses a button
  // with it.
  expect(hasFocusAfter({ key: 'c', ctrlKey: true })).toBe(false);
  expect(hasFocusAfter({ key: ' ' })).toBe(false);
  // The dialog has no text field, but being open is enough to keep letters from moving the focus
  // behind it.
  await act(async () => rerender(page(true)));
  expect(hasFocusAfter({ key: 'a' })).toBe(false);
});

it('keeps the focus in an open dialog while the next chat page loads', async () => {
  const page = (session: string) => (
    <>
      <div data-state="open">
        <div role="dialog">
          <input aria-label="Search" />
        </div>
      </div>
      <ChatPageTransition chatSessionKey={session} focusesTextFieldOnOpen placeholder="Skeleton">
        <Slow until={session === 'one' ? drawn : new Promise(() => {})} />
      </ChatPageTransition>
    </>
  );
  const drawn = Promise.resolve();
  const { rerender } = await act(async () => render(page('one')));
  const search = screen.getByRole('textbox', { name: 'Search' });
  search.focus();
  await act(async () => rerender(page('two')));
  // Makes sure that the next page is still loading. Otherwise, the check below would say nothing
  // about this state.
  screen.getByRole('textbox', { name: 'Next chat' });
  expect(document.activeElement).toBe(search);
});

it('keeps the focus where the user has moved it before the chat page appears', async () => {
  const page = (session: string, until: Promise<void>) => (
    <>
      <button type="button">Project options</button>
      <ChatPageTransition chatSessionKey={session} focusesTextFieldOnOpen placeholder="Skeleton">
        <ChatInput key={session} onSubmit={async () => {}} autoFocus />
        <Slow until={until} />
      </ChatPageTransition>
    </>
  );
  const { rerender } = await act(async () => render(page('one', Promise.resolve())));
  const field = () => screen.getByRole('textbox', { name: 'Message' });
  expect(document.activeElement).toBe(field());

  // The session name contains `isLeft`, so each turn loads a new page.
  for (const isLeft of [true, false]) {
    let draw = () => {};
    const drawn = new Promise<void>((resolve) => {
      draw = resolve;
    });
    await act(async () => rerender(page(`left: ${isLeft}`, drawn)));
    const options = screen.getByRole('button', { name: 'Project options' });
    // In the second turn, the button still has the focus from the first one until the new page
    // starts loading, which moves it to the type-ahead field.
    if (isLeft) options.focus();
    await act(async () => draw());
    // Waits for a frame, so that a focus that is set with a delay would be noticed too.
    await act(() => new Promise((resolve) => requestAnimationFrame(resolve)));
    expect(document.activeElement).toBe(isLeft ? options : field());
  }
});

it('focuses the message field when a dialog closes, unless the user moves the focus', async () => {
  const page = (session: string, isAsking: boolean) => (
    <>
      <button type="button">New project</button>
      <button type="button">Project options</button>
      <AppModal open={isAsking}>
        <button type="button">OK</button>
      </AppModal>
      <ChatPageTransition chatSessionKey={session} focusesTextFieldOnOpen placeholder="Skeleton">
        <ChatInput key={session} onSubmit={async () => {}} autoFocus />
      </ChatPageTransition>
    </>
  );
  const { rerender } = render(page('one', false));
  const options = screen.getByRole('button', { name: 'Project options' });
  for (const goesOn of [true, false]) {
    // Puts the focus outside of the message field before the dialog opens, so the field can't get
    // it back just because it had it before.
    screen.getByRole('button', { name: 'New project' }).focus();
    await act(async () => rerender(page('one', true)));
    // The chat changes behind the open dialog, so its new message field mounts while it may not
    // take the focus.
    await act(async () => rerender(page(`goes on: ${goesOn}`, true)));
    await act(async () => rerender(page(`goes on: ${goesOn}`, false)));
    const field = screen.getByRole('textbox', { name: 'Message' });
    // The message field must get the focus immediately. If it only got it in the next frame, a key that the user
    // presses before then would be lost.
    expect(document.activeElement).toBe(field);
    // The user moves on before the next frame, and nothing that runs in that frame may pull the
    // focus back.
    if (goesOn) options.focus();
    await act(() => new Promise((resolve) => requestAnimationFrame(resolve)));
    expect(document.activeElement).toBe(goesOn ? options : field);
  }
});

it("restoring the focus to a chat's message field focuses the new chat's message field if the user has switched chats", async () => {
  const page = (session: string, until: Promise<void>) => (
    <ChatPageTransition
      chatSessionKey={session}
      focusesTextFieldOnOpen={false}
      placeholder="Skeleton"
    >
      <ChatInput key={session} onSubmit={async () => {}} />
      <Slow until={until} />
    </ChatPageTransition>
  );
  const { rerender } = await act(async () => render(page('one', Promise.resolve())));
  const field = () => screen.getByRole('textbox', { name: 'Message' });
  // The restore point is made from the field of chat 'one', which is no longer the right target
  // once chat 'two' is loading.
  const before = createFocusRestorePoint(field());
  let draw = () => {};
  const drawn = new Promise<void>((resolve) => {
    draw = resolve;
  });
  await act(async () => rerender(page('two', drawn)));

  const onFocus = vi.fn();
  // `focusin` bubbles up to the document, so this listener counts the moves of the focus. One move
  // means that it goes straight to the type-ahead field, without a stop at the old message field.
  document.addEventListener('focusin', onFocus);
  if (before) returnFocusTo(before);
  document.removeEventListener('focusin', onFocus);
  expect(document.activeElement).toBe(screen.getByRole('textbox', { name: 'Next chat' }));
  expect(onFocus).toHaveBeenCalledOnce();

  await act(async () => draw());
  await act(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  // The type-ahead field had the focus while loading, so the new message field takes it over, even
  // though `focusesTextFieldOnOpen` is false.
  expect(document.activeElement).toBe(field());
});

it('the message field of a chat gets the focus back if the user returns to this chat while another chat is loading', async () => {
  const page = (session: string) => (
    <ChatPageTransition
      chatSessionKey={session}
      focusesTextFieldOnOpen={false}
      placeholder="Skeleton"
    >
      <ChatInput key={session} onSubmit={async () => {}} />
      <Slow until={session === 'one' ? drawn : never} />
    </ChatPageTransition>
  );
  const drawn = Promise.resolve();
  const never = new Promise<void>(() => {});
  const { rerender } = await act(async () => render(page('one')));
  const field = () => screen.getByRole('textbox', { name: 'Message' });
  field().focus();
  // The first switch takes the focus over from the message field, and the second from the
  // type-ahead field of 'two', which has been replaced by then.
  for (const next of ['two', 'three']) {
    await act(async () => rerender(page(next)));
    expect(document.activeElement).toBe(screen.getByRole('textbox', { name: 'Next chat' }));
  }
  // Page 'one' stayed mounted all the time, so its field isn't focused by mounting. The switcher
  // has to focus it through the function that the field registered.
  await act(async () => rerender(page('one')));
  expect(document.activeElement).toBe(field());
});

it('the first chat in a window gets the focus, and the text that was typed while the chat was loading', async () => {
  let draw = () => {};
  const drawn = new Promise<void>((resolve) => {
    draw = resolve;
  });
  await act(async () =>
    render(
      <ChatPageTransition
        chatSessionKey="one"
        focusesTextFieldOnOpen={false}
        placeholder="Skeleton"
      >
        <ChatInput onSubmit={async () => {}} />
        <Slow until={drawn} />
      </ChatPageTransition>,
    ),
  );
  const typeAheadField = screen.getByRole('textbox', { name: 'Next chat' });
  // Nothing had the focus when the window's first chat began to load, so the type-ahead field
  // takes it without being asked to.
  expect(document.activeElement).toBe(typeAheadField);
  fireEvent.change(typeAheadField, { target: { value: 'Bake' } });
  await act(async () => draw());
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  expect(document.activeElement).toBe(field);
  // 'Bake' was typed without Enter, so it is put into the field and not submitted.
  expect(field.value).toBe('Bake');
});
