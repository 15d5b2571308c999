/*
 * Checks how DraftStore combines texts that the user typed with texts that come from elsewhere,
 * and when it tells its subscribers. Drafts outlive the store object that wrote them and are kept
 * per account, so a second store for the same account finds them. The tests therefore use
 * different account names to stay apart.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { DraftStore } from './draft-store';

const CHAT = 'p:c1';
const NEW_CHAT = 'p:new-conversation';

it("a rejected prompt returns to the chat's draft, above the text that was typed in the meantime", () => {
  const drafts = new DraftStore('ada');
  const told = vi.fn();
  drafts.subscribe(told);
  drafts.storeText(CHAT, 'Second');
  expect(told).not.toHaveBeenCalled();
  drafts.restoreText(CHAT, 'First');
  expect(drafts.getText(CHAT)).toBe('First\n\nSecond');
  expect(told).toHaveBeenCalledOnce();
});

it('text that was restored to the composer is saved immediately, in case the window closes', async () => {
  // With the clock stopped, a save that waits for a timer can't happen, so the text must be
  // written without one.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  new DraftStore('fay').restoreText(CHAT, 'Written long ago');
  await Promise.resolve();
  expect(localStorage.getItem('vostrel.kept-texts.fay')).toContain('Written long ago');
});

it('keeps the draft of a new chat when its conversation is created, and hides it from other accounts', () => {
  const drafts = new DraftStore('ben');
  drafts.storeText(NEW_CHAT, 'Written meanwhile');
  drafts.move(NEW_CHAT, CHAT);
  expect(new DraftStore('ben').getText(CHAT)).toBe('Written meanwhile');
  // The text is moved, not copied: the next new chat starts empty.
  expect(new DraftStore('ben').getText(NEW_CHAT)).toBe('');
  expect(new DraftStore('eve').getText(CHAT)).toBe('');
});

it.each<[string, string[], string]>([
  ['is added before text that the user has typed', ['typed', 'offer A'], 'A\n\ntyped'],
  ['replaces only the previous text of the app', ['typed', 'offer A', 'offer B'], 'B\n\ntyped'],
  ['is added only once', ['typed', 'offer A', 'offer A'], 'A\n\ntyped'],
  [
    'is added before a previous text of the app that the user has changed',
    ['offer A', 'A, please', 'offer B'],
    'B\n\nA, please',
  ],
  ['replaces the previous one in an otherwise empty field', ['offer A', 'offer B'], 'B'],
])('a text that the app offers %s', (_, steps, expected) => {
  const drafts = new DraftStore('dan');
  // All cases share one account and chat, so this clears the draft that the previous case left.
  drafts.storeText(CHAT, '');
  for (const step of steps) {
    // The prefix has six characters: 'offer A' offers 'A'. Any other step replaces the whole
    // draft, as typing does.
    if (step.startsWith('offer ')) drafts.offerText(CHAT, step.slice(6));
    else drafts.storeText(CHAT, step);
  }
  expect(drafts.getText(CHAT)).toBe(expected);
});
