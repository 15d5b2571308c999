import { beforeEach, expect, it } from 'vitest';
import { createInputHistory, readInputHistory } from './input-history';

beforeEach(() => localStorage.clear());

const sent = (...texts: string[]) => {
  const history = createInputHistory(localStorage);
  for (const text of texts) history.sent(text);
  return history;
};

it('goes back through what was sent, and forward to the draft', () => {
  const history = sent('a', 'b', 'b', ' ', 'a');
  expect([history.older('draft'), history.older('a'), history.older('b')]).toEqual(['a', 'b', 'a']);
  expect(history.older('a')).toBeNull();
  expect([history.newer(), history.newer(), history.newer()]).toEqual(['b', 'a', 'draft']);
  expect(history.newer()).toBeNull();
});

it('keeps the last hundred for the next window', () => {
  sent(...Array.from({ length: 101 }, (_, index) => ` text ${index}`));
  const kept = readInputHistory(localStorage);
  expect([kept.length, kept[0]]).toEqual([100, ' text 1']);
  expect(createInputHistory(localStorage).older('')).toBe(' text 100');
});

it.each(['{', '{}', 'null'])('begins anew where %s is stored', (stored) => {
  localStorage.setItem('chatInput.history', stored);
  expect(readInputHistory(localStorage)).toEqual([]);
});

it('goes on without a storage', () => {
  const history = createInputHistory(null);
  history.sent('a');
  expect(history.older('')).toBe('a');
});
