/*
 * Checks OpenDrafts: the order in which texts are joined, who is told about a change, and what
 * remains for a later object of the same account. Text that is noted comes from the editor and
 * stays silent, while text that is put back or offered notifies subscribers.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { OpenDrafts } from './open-drafts';

const CHAT = 'p:c1';
const NEW_CHAT = 'p:new-conversation';

it('gives a refused text back without losing what was written since', () => {
  const drafts = new OpenDrafts('ada');
  const told = vi.fn();
  drafts.subscribe(told);
  drafts.note(CHAT, 'Second');
  expect(told).not.toHaveBeenCalled();
  // Nothing was put before, so the editor needs no extra update to catch up, and subscribers hear
  // of this exactly once.
  drafts.putBack(CHAT, 'First');
  expect(drafts.textOf(CHAT)).toBe('First\n\nSecond');
  expect(told).toHaveBeenCalledOnce();
});

it('loses nothing that has come back when the window ends right after', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  new OpenDrafts('fay').putBack(CHAT, 'Written long ago');
  // Gives the pending save one microtask. No timer can fire here.
  await Promise.resolve();
  expect(localStorage.getItem('vostrel.kept-texts.fay')).toContain('Written long ago');
});

it('takes a draft along when its chat gets a conversation, and waits for its account', () => {
  const drafts = new OpenDrafts('ben');
  drafts.note(NEW_CHAT, 'Written meanwhile');
  drafts.move(NEW_CHAT, CHAT);
  expect(new OpenDrafts('ben').textOf(CHAT)).toBe('Written meanwhile');
  expect(new OpenDrafts('ben').textOf(NEW_CHAT)).toBe('');
  expect(new OpenDrafts('eve').textOf(CHAT)).toBe('');
});

it.each<[string, string[], string]>([
  ['joins what somebody has begun', ['typed', 'offer A'], 'A\n\ntyped'],
  ['takes the place of its last one only', ['typed', 'offer A', 'offer B'], 'B\n\ntyped'],
  ['stands once', ['typed', 'offer A', 'offer A'], 'A\n\ntyped'],
  ['joins one that was changed', ['offer A', 'A, please', 'offer B'], 'B\n\nA, please'],
  ['stands alone in an empty field', ['offer A', 'offer B'], 'B'],
])('a text of the window itself %s', (_, steps, expected) => {
  const drafts = new OpenDrafts('dan');
  drafts.note(CHAT, '');
  for (const step of steps) {
    // An offer is recognized by comparing the draft with the last offer joined to its rest. After
    // 'typed' and 'offer A' the draft is still 'A\n\ntyped', so B takes A's place. After 'A,
    // please' it no longer matches, so the whole draft is kept below B.
    if (step.startsWith('offer ')) drafts.offer(CHAT, step.slice(6));
    else drafts.note(CHAT, step);
  }
  expect(drafts.textOf(CHAT)).toBe(expected);
});
