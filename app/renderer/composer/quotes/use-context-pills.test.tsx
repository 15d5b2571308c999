/*
 * Checks what happens to the pills of a draft while a prompt that took them along is being sent,
 * and after it was refused. `openWindow` renders the hook for one account and switches chats by
 * rerendering with other props. `send` lists, reserves and removes the pills, and returns a
 * function with which a test later settles them.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { selectedTextPillFrom } from '../../conversation/pills/selected-text-pill';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { useContextPills } from './use-context-pills';

// The replacement returns an unsubscribe function that does nothing, so the tests need no realtime
// connection.
vi.mock('../../services/realtime/catalog-channel', () => ({
  subscribeCatalogChannel: () => () => {},
}));

const quote = (text: string) =>
  selectedTextPillFrom({ text, blockId: text, sourceKind: 'assistant_markdown' }, 'm');

/** One account's window, in which a chat can be left for another one. */
function openWindow() {
  // `new` and `made` share this ref, so `create()` changes it for both before `show('made')`
  // rerenders. `other` has a ref of its own.
  const activeConversationIdRef = { current: null as string | null };
  const chats = {
    new: { scopeKey: 'new', conversationId: null, activeConversationIdRef },
    made: { scopeKey: 'made', conversationId: 'c1', activeConversationIdRef },
    other: { scopeKey: 'other', conversationId: 'c2', activeConversationIdRef: { current: 'c2' } },
  };
  // The wrapper reads this variable on each render, so `signIn` must assign it before it
  // rerenders.
  let accountId = 'ada';
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AccountQueryClientProvider accountId={accountId}>{children}</AccountQueryClientProvider>
  );
  const page = renderHook(
    ({ chat }: { chat: keyof typeof chats }) => useContextPills(chats[chat]),
    {
      initialProps: { chat: 'new' },
      wrapper,
    },
  );
  return {
    pills: () => page.result.current,
    texts: () => page.result.current.contextPills.map((pill) => 'text' in pill && pill.text),
    /** The first prompt of the new chat got its conversation. */
    create() {
      activeConversationIdRef.current = 'c1';
    },
    show: (chat: keyof typeof chats) => page.rerender({ chat }),
    signIn(next: string) {
      accountId = next;
      page.rerender({ chat: 'new' });
    },
  };
}

afterEach(cleanup);

/** As a send does it. */
function send({ pills }: ReturnType<typeof openWindow>) {
  // Taken once, so a later `settle` still goes through the chat that sent the pills, whichever
  // chat is shown by then.
  const { submission } = pills();
  const sent = submission.list();
  act(() => {
    submission.reserve(sent);
    submission.remove(sent.map(({ id }) => id));
  });
  return (restore: boolean) => act(() => submission.settle(sent, { restore }));
}

it('brings back what a refused prompt took along, before what was added since', () => {
  const chat = openWindow();
  act(() => void chat.pills().addSelectedTextPill(quote('first')));
  const settle = send(chat);
  expect(chat.texts()).toEqual([]);
  expect(chat.pills().reservedContextPills).toHaveLength(1);
  act(() => void chat.pills().addSelectedTextPill(quote('second')));
  settle(true);
  // Settling twice must not bring back `first` twice.
  settle(true);
  expect(chat.texts()).toEqual(['first', 'second']);
  expect(chat.pills().reservedContextPills).toEqual([]);
});

it('follows a new chat into its conversation, and brings nothing into another chat', () => {
  const chat = openWindow();
  act(() => void chat.pills().addSelectedTextPill(quote('first')));
  const settle = send(chat);
  act(() => void chat.pills().addSelectedTextPill(quote('second')));
  chat.create();
  chat.show('made');
  expect(chat.texts()).toEqual(['second']);
  chat.show('other');
  // Settled while `other` is shown: `first` must return to the chat it was sent from.
  settle(true);
  expect(chat.texts()).toEqual([]);
  chat.show('made');
  expect(chat.texts()).toEqual(['first', 'second']);
});

it('shows nothing of it to the next account', async () => {
  const chat = openWindow();
  act(() => void chat.pills().addSelectedTextPill(quote('first')));
  const settle = send(chat);
  chat.signIn('bob');
  // Lets pending microtasks run before the old account's prompt is settled.
  await Promise.resolve();
  settle(true);
  expect(chat.texts()).toEqual([]);
});
