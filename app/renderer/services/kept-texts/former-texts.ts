/*
 * Copies an account's texts out of `localStorage` into its `KeptTexts`, and changes the old
 * entries only after a save has succeeded. Along the way, `left` collects the new value for each
 * old entry, and the last loop applies them. If the save fails, `localStorage` stays as it was, so
 * a later run can repeat the work.
 */
import { isRecord } from '../../../../base/common/is-record';
import { currentDraftScopeKey } from '../navigation/chat-session-key';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../navigation/window-storage';
import type { KeptTexts } from './kept-texts';

/** Earlier versions kept them in the page's own storage, which a crash could cut off by a minute. */
const DRAFTS = 'chat.composerDrafts';
const HISTORY = 'chatInput.history';
const SETUPS = 'vostrel_setup_kickoff_outbox';
const RECALL = 'chat.queuedRecall:';
const unsentOf = (accountId: string) => `vostrel.unsent-prompts.${accountId}`;

/** What was written before the chat's project was known had a place of its own. */
function joinDraftsOfChats(kept: KeptTexts): void {
  for (const [place, text] of kept.list('draft')) {
    const own = currentDraftScopeKey(place);
    // Without this check, a draft already under its current key would be written there and then
    // deleted by the last line of the loop.
    if (own === place) continue;
    // A prompt that came back could stand in both.
    const texts = new Set([kept.read('draft', own), text]);
    // With 'First' under the current key and 'Second' under the old one, this gives 'First', a
    // blank line, 'Second'. The filter drops the null of a key that has no text yet.
    kept.write('draft', own, [...texts].filter(Boolean).join('\n\n'));
    kept.write('draft', place, null);
  }
}

/** Moves what an earlier version kept for the account; what it does not understand stays. */
export async function takeFormerTexts(accountId: string, kept: KeptTexts): Promise<void> {
  const storage = windowStorage('localStorage');
  const records = (key: string) =>
    Object.entries(parseStoredRecord(readStored(storage, key)) ?? {});
  const left: [key: string, text: string | null][] = [];
  const take = (...[kind, place, text]: Parameters<KeptTexts['write']>) => {
    // A text that is already kept wins over the old one.
    if (kept.read(kind, place) === null) kept.write(kind, place, text);
  };

  // Must come before the first `take`, which looks for an existing draft under the current key
  // only.
  joinDraftsOfChats(kept);
  const drafts = records(DRAFTS);
  const own = `${accountId}/`;
  for (const [scopeKey, text] of drafts) {
    if (!scopeKey.startsWith(own)) continue;
    take('draft', currentDraftScopeKey(scopeKey.slice(own.length)), String(text));
  }
  // All accounts share this one entry, so the drafts of the others are written back instead of
  // being removed with it.
  const others = drafts.filter(([scopeKey]) => !scopeKey.startsWith(own));
  if (others.length < drafts.length) {
    left.push([DRAFTS, others.length > 0 ? JSON.stringify(Object.fromEntries(others)) : null]);
  }
  for (const [conversationId, pending] of records(unsentOf(accountId))) {
    take('unsent', conversationId, JSON.stringify(pending));
    left.push([unsentOf(accountId), null]);
  }
  const { byConversation } = parseStoredRecord(readStored(storage, SETUPS)) ?? {};
  for (const [conversationId, setup] of Object.entries(
    isRecord(byConversation) ? byConversation : {},
  )) {
    take('setup', conversationId, JSON.stringify(setup));
    left.push([SETUPS, null]);
  }
  const history = readStored(storage, HISTORY);
  if (history) {
    take('sent', '', history);
    left.push([HISTORY, null]);
  }
  for (const key of Object.keys(storage ?? {})) {
    // For the account 'eve' the prefix ends in `["eve"`, which matches `["eve","c6"]`. The closing
    // quote keeps out an account such as 'eve2'.
    if (!key.startsWith(RECALL + JSON.stringify([accountId]).slice(0, -1))) continue;
    const [, conversationId] = JSON.parse(key.slice(RECALL.length));
    take('recall', conversationId, readStored(storage, key));
    left.push([key, null]);
  }
  if (left.length === 0 || !(await kept.save())) return;
  for (const [key, text] of left) writeStored(storage, key, text);
}
