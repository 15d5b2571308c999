import { act, cleanup } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { openComposer } from '../composer/composer-chat-fixture';
import { selectedTextPillFrom } from '../conversation/pills/selected-text-pill';
import { useContextPills } from './use-context-pills';

vi.mock('../services/realtime/catalog-channel', () => ({
  subscribeCatalogChannel: () => () => {},
}));
afterEach(cleanup);

function openPills() {
  const composer = openComposer(useContextPills);
  const { held } = composer;
  return {
    ...composer,
    texts: () => held().contextPills.map((pill) => 'text' in pill && pill.text),
    quote(text: string) {
      const passage = { text, blockId: text, sourceKind: 'assistant_markdown' } as const;
      act(() => void held().addSelectedTextPill(selectedTextPillFrom(passage, 'm')));
    },
    /** Answers how the send ends. */
    send() {
      const { submission } = held();
      const sent = submission.list();
      act(() => {
        submission.reserve(sent);
        submission.remove(sent.map(({ id }) => id));
      });
      return (restore: boolean) => act(() => submission.settle(sent, { restore }));
    },
  };
}

it('brings back what a refused prompt took along, before what was added since', () => {
  const pills = openPills();
  pills.quote('first');
  const settle = pills.send();
  expect(pills.texts()).toEqual([]);
  expect(pills.held().reservedContextPills).toHaveLength(1);
  pills.quote('second');
  settle(true);
  settle(true);
  expect(pills.texts()).toEqual(['first', 'second']);
  expect(pills.held().reservedContextPills).toEqual([]);
});

it('follows a new chat into its conversation, and brings nothing into another chat', () => {
  const pills = openPills();
  pills.quote('first');
  const settle = pills.send();
  pills.quote('second');
  pills.makeConversation();
  pills.show('made');
  expect(pills.texts()).toEqual(['second']);
  pills.show('other');
  settle(true);
  expect(pills.texts()).toEqual([]);
  pills.show('made');
  expect(pills.texts()).toEqual(['first', 'second']);
});

it('shows nothing of it to the next account', async () => {
  const pills = openPills();
  pills.quote('first');
  const settle = pills.send();
  await pills.signIn('bob');
  settle(true);
  expect(pills.texts()).toEqual([]);
});
