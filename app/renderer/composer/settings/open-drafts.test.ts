import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  readComposerDrafts,
  readSessionComposerDrafts,
} from '../../services/navigation/composer-drafts';
import { OpenDrafts } from './open-drafts';

const CHAT = 'ada/p:c1';
const NEW_CHAT = 'ada/p:new-conversation';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
  sessionStorage.clear();
});

it('stores what was typed once the typing rests, beside what other windows wrote', () => {
  const drafts = new OpenDrafts();
  const otherWindow = new OpenDrafts();
  drafts.note(CHAT, 'Hel');
  drafts.note(CHAT, 'Hello');
  otherWindow.note('ada/p:c2', 'There');
  expect(readComposerDrafts()).toEqual({});
  vi.runAllTimers();
  expect(readComposerDrafts()).toEqual({ [CHAT]: 'Hello', 'ada/p:c2': 'There' });
  drafts.note(CHAT, '');
  drafts.saveAll();
  expect(readComposerDrafts()).toEqual({ 'ada/p:c2': 'There' });
  expect(new OpenDrafts().textOf('ada/p:c2')).toBe('There');
});

it('gives a refused text back without losing what was written since', () => {
  const drafts = new OpenDrafts();
  const told = vi.fn();
  drafts.subscribe(told);
  drafts.note(CHAT, 'Second');
  expect(told).not.toHaveBeenCalled();
  drafts.putBack(CHAT, 'First');
  expect(drafts.textOf(CHAT)).toBe('First\n\nSecond');
  expect(told).toHaveBeenCalledOnce();
});

it('takes a draft along when its chat gets a conversation', () => {
  const drafts = new OpenDrafts();
  drafts.note(NEW_CHAT, 'Written meanwhile');
  drafts.save(NEW_CHAT);
  expect(readSessionComposerDrafts()).toEqual({ [NEW_CHAT]: 'Written meanwhile' });
  drafts.move(NEW_CHAT, CHAT);
  drafts.saveAll();
  expect(readSessionComposerDrafts()).toEqual({});
  expect(readComposerDrafts()).toEqual({ [CHAT]: 'Written meanwhile' });
});
