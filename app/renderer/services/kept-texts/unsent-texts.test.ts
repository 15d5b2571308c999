/*
 * Tests `UnsentTexts` and its loading against a fake bridge that records what would be stored.
 * Loaded accounts stay in maps at module level for the whole run, so each test uses an account ID
 * of its own; a reused one would get the texts of the earlier test.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { FakeBridge } from '../../../bridge/fake-bridge';
import { keptTextChannels, type TextChanges } from '../../../shared/channels/kept-texts';
import { windowClosingChannels } from '../../../shared/channels/window-closing';
import { stubMainProcessBridge } from '../session/session-fixture';
import { getUnsentTexts, loadUnsentTexts } from './texts-of-account';

let bridge: FakeBridge;
let storedChanges: TextChanges[];
/**
 * The bridge reads this at each save, so a test can make saving fail by setting it to false before
 * it loads.
 */
let isSaved: boolean;

beforeEach(() => {
  bridge = stubMainProcessBridge();
  storedChanges = [];
  isSaved = true;
  // The blank text of c2 is dropped when the texts are loaded, so tests see only c1.
  bridge.answer(keptTextChannels.read, () => ({ 'draft/chat:c1': 'Before', 'draft/chat:c2': ' ' }));
  bridge.answer(keptTextChannels.keep, (_account, changes) => void storedChanges.push(changes));
  bridge.answer(keptTextChannels.save, () => isSaved);
  bridge.answer(windowClosingChannels.ready, () => {});
  // Entries left in `localStorage` would be migrated into the next test's account; the sent
  // history, for one, isn't tied to an account.
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.useRealTimers();
    localStorage.clear();
  });
});

it('unsent text is stored after a short delay, or immediately while the window closes', async () => {
  await loadUnsentTexts('ada');
  vi.useFakeTimers();
  const kept = getUnsentTexts('ada');
  expect(kept.list('draft')).toEqual([['chat:c1', 'Before']]);
  kept.write('draft', 'chat:c1', 'Before th');
  kept.write('draft', 'chat:c1', 'Before that');
  // Nothing is kept for c3, so writing null changes nothing, and c3 must not appear among the
  // stored changes.
  kept.write('draft', 'chat:c3', null);
  expect(storedChanges).toEqual([]);
  // 300 ms is past the delay of 200 ms. Both writes to c1 share one timer, so a single change with
  // the later text arrives.
  await vi.advanceTimersByTimeAsync(300);
  expect(storedChanges).toEqual([{ 'draft/chat:c1': 'Before that' }]);

  kept.write('draft', 'chat:c1', 'Before that day');
  // Acts as an editor that writes its last text during closing. By the time the ready message is
  // sent, that text must have been stored.
  bridge.bridge.onBeforeClose(() => kept.write('draft', 'chat:c1', 'Before that day!'));
  bridge.emit(windowClosingChannels.onClosing, false);
  await vi.waitFor(() =>
    expect(bridge.sent.at(-1)?.channel).toBe(windowClosingChannels.ready.name),
  );
  expect(storedChanges.at(-1)).toEqual({ 'draft/chat:c1': 'Before that day!' });
});

it('deleting a chat deletes its unsent texts, and prevents the chat’s page from storing new ones', async () => {
  await loadUnsentTexts('bob');
  const kept = getUnsentTexts('bob');
  kept.write('unsent', 'c1', '[]');
  kept.deleteTextsOfChat('c1');
  // The place ends with 'c1', which is still on the list of deleted chats, so this write is
  // ignored.
  kept.write('draft', 'chat:c1', 'Late');
  expect(kept.read('draft', 'chat:c1')).toBeNull();
  // Merging the recorded changes gives the final value of each name, however they were batched. A
  // null stands for a deletion.
  expect(Object.assign({}, ...storedChanges)).toEqual({ 'draft/chat:c1': null, 'unsent/c1': null });
});

it('unsent texts from an earlier version are only deleted after they have been copied', async () => {
  localStorage.setItem(
    'chat.composerDrafts',
    JSON.stringify({ 'eve/p:c1': 'Older', 'eve/p:c4': 'Plan', 'ada/p:c5': 'Hers' }),
  );
  localStorage.setItem('chatInput.history', '["Sent"]');
  localStorage.setItem('chat.queuedRecall:["eve","c6"]', '{}');
  localStorage.setItem('vostrel.unsent-prompts.eve', '{"c7":[]}');
  isSaved = false;
  await loadUnsentTexts('eve');
  expect(localStorage).toHaveLength(4);
  const kept = getUnsentTexts('eve');
  // The stored 'Before' wins over 'Older' for c1, and the draft of 'ada' isn't taken over.
  expect([...kept.list('draft'), ...kept.list('recall'), ...kept.list('unsent')]).toEqual([
    ['chat:c1', 'Before'],
    ['chat:c4', 'Plan'],
    ['c6', '{}'],
    ['c7', '[]'],
  ]);
  expect(kept.list('sent')).toEqual([['', '["Sent"]']]);
});

it('loadUnsentTexts merges drafts that an earlier version of the application stored twice for the same chat', async () => {
  // The two equal texts of c1 become one. For c2, the first pass writes 'First' to the current
  // key, and the second finds it there and appends 'Second'. The key of the new conversation stays
  // as it is.
  bridge.answer(keptTextChannels.read, () => ({
    'draft/no-project:c1': 'Sent in haste',
    'draft/p:c1': 'Sent in haste',
    'draft/no-project:c2': 'First',
    'draft/p:c2': 'Second',
    'draft/p:new-conversation': 'New',
  }));
  await loadUnsentTexts('fay');
  expect(Object.fromEntries(getUnsentTexts('fay').list('draft'))).toEqual({
    'chat:c1': 'Sent in haste',
    'chat:c2': 'First\n\nSecond',
    'p:new-conversation': 'New',
  });
});
