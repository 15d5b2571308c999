/*
 * Tests what happens to quotes while a prompt is being sent. `openPills` wraps the hook in
 * helpers: `quote` adds a passage, and `send` reserves and removes the current ones, then returns
 * the function that settles them. Between these two steps the tests add quotes, switch chats or
 * change the user.
 */
import { act, cleanup } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { renderComposerHook } from '../composer/composer-chat-fixture';
import { selectedTextPillFrom } from '../conversation/pills/selected-text-pill';
import { useContextPills } from './use-context-pills';

vi.mock('../services/realtime/catalog-channel', () => ({
  subscribeCatalogChannel: () => () => {},
}));
afterEach(cleanup);

function openPills() {
  const composer = renderComposerHook(useContextPills);
  const { held } = composer;
  return {
    ...composer,
    texts: () => held().contextPills.map((pill) => 'text' in pill && pill.text),
    quote(text: string) {
      // The text doubles as the block ID, so quotes with different texts come from different
      // blocks.
      const passage = { text, blockId: text, sourceKind: 'assistant_markdown' } as const;
      act(() => void held().addSelectedTextPill(selectedTextPillFrom(passage, 'm')));
    },
    /**
     * Marks the context items as being sent. Returns a function to call once the prompt has been sent or has failed.
     */
    send() {
      const { submission } = held();
      // Taken before the removal, because settling needs the same group after it has left the
      // composer.
      const sent = submission.list();
      act(() => {
        submission.reserve(sent);
        submission.remove(sent.map(({ id }) => id));
      });
      return (restore: boolean) => act(() => submission.settle(sent, { restore }));
    },
  };
}

it('if sending a prompt fails, the quotes of the prompt return to the composer, in front of quotes that were added later', () => {
  const pills = openPills();
  pills.quote('first');
  const settle = pills.send();
  expect(pills.texts()).toEqual([]);
  expect(pills.held().reservedContextPills).toHaveLength(1);
  pills.quote('second');
  settle(true);
  // Settling the same group again must not bring back a second copy of "first".
  settle(true);
  expect(pills.texts()).toEqual(['first', 'second']);
  expect(pills.held().reservedContextPills).toEqual([]);
});

it('keeps the quotes of a new chat when its first prompt is sent, but doesn’t show them in another chat', () => {
  const pills = openPills();
  pills.quote('first');
  const settle = pills.send();
  pills.quote('second');
  pills.makeConversation();
  pills.show('made');
  expect(pills.texts()).toEqual(['second']);
  pills.show('other');
  // The failure arrives while another chat is on screen. The quote must return to the chat that
  // the prompt came from, not to the visible one.
  settle(true);
  expect(pills.texts()).toEqual([]);
  pills.show('made');
  expect(pills.texts()).toEqual(['first', 'second']);
});

it('the message field no longer shows a user’s quotes after another user has signed in', async () => {
  const pills = openPills();
  pills.quote('first');
  const settle = pills.send();
  await pills.signIn('bob');
  // The failed prompt belongs to the previous user, so restoring its quote must not make it appear
  // for the new one.
  settle(true);
  expect(pills.texts()).toEqual([]);
});
