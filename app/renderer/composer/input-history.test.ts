/*
 * Checks browsing through sent prompts together with the stored list behind it. That list outlives
 * a history object, so the stored texts are deleted before each test.
 */
import { beforeEach, expect, it } from 'vitest';
import { getPromptHistory, movePromptHistoryEntry } from '../conversation/sending/sent-texts';
import { deleteUnsentTexts } from '../services/kept-texts/kept-texts-fixture';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { createPromptHistory } from './input-history';

beforeEach(() => deleteUnsentTexts());

/**
 * Sends the texts in order from a single chat and returns the history, which isn't browsing yet.
 */
const sent = (...texts: string[]) => {
  const history = createPromptHistory();
  for (const text of texts) history.sent('p:c1', text);
  return history;
};

it('goes back through the sent prompts, and forward again to the draft', () => {
  // The repeated "b" is listed once and the blank text not at all, but the second "a" stays
  // because it doesn't directly follow the first.
  const history = sent('a', 'b', 'b', ' ', 'a');
  expect([history.older('draft'), history.older('a'), history.older('b')]).toEqual(['a', 'b', 'a']);
  expect(history.older('a')).toBeNull();
  expect([history.newer(), history.newer(), history.newer()]).toEqual(['b', 'a', 'draft']);
  expect(history.newer()).toBeNull();
});

it('keeps the last hundred prompts after a restart', () => {
  // Sends 101 texts, so the oldest, " text 0", drops out. The leading space shows that texts are
  // kept untrimmed.
  sent(...Array.from({ length: 101 }, (_, index) => ` text ${index}`));
  expect([getPromptHistory().length, getPromptHistory()[0]]).toEqual([100, ' text 1']);
  expect(createPromptHistory().older('')).toBe(' text 100');
});

it('lists the prompts of all chats, except those of deleted chats', () => {
  const history = createPromptHistory();
  history.sent('p:new-conversation', 'Begin');
  // Without this move, deleting chat c8 below wouldn't remove "Begin", which was sent before the
  // chat had its id.
  movePromptHistoryEntry('p:new-conversation', 'p:c8', (text) => text === 'Begin');
  history.sent('p:c9', 'Go on');
  expect(getPromptHistory()).toEqual(['Begin', 'Go on']);
  getUnsentTexts().deleteTextsOfChat('c8');
  expect(getPromptHistory()).toEqual(['Go on']);
});

it.each(['{', 'null'])(
  'the history of sent prompts is empty if the stored history is invalid (%s)',
  (stored) => {
    getUnsentTexts().write('sent', '', stored);
    expect(getPromptHistory()).toEqual([]);
  },
);
