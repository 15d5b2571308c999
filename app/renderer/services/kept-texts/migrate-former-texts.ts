import { isRecord } from '../../../../base/common/is-record';
import { removeProjectIdFromDraftKey } from '../navigation/chat-session-key';
import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../navigation/window-storage';
import type { UnsentTexts } from './unsent-texts';

/**
 * The `localStorage` keys under which earlier versions stored unsent texts. These are now stored elsewhere, because a
 * crash can undo the last minute of changes to `localStorage`.
 */
const DRAFTS_KEY = 'chat.composerDrafts';
const HISTORY_KEY = 'chatInput.history';
const SETUPS_KEY = 'vostrel_setup_kickoff_outbox';
const RECALL_PREFIX = 'chat.queuedRecall:';
const getUnsentPromptsKey = (accountId: string) => `vostrel.unsent-prompts.${accountId}`;

/**
 * In earlier versions, the key of a chat's draft also contained the project. Moves these drafts to the current keys. If
 * a chat has several drafts, joins them.
 */
function joinDraftsOfChats(unsentTexts: UnsentTexts): void {
  for (const [draftKey, text] of unsentTexts.list('draft')) {
    const currentKey = removeProjectIdFromDraftKey(draftKey);
    if (currentKey === draftKey) continue;
    const texts = new Set([unsentTexts.read('draft', currentKey), text]);
    unsentTexts.write('draft', currentKey, [...texts].filter(Boolean).join('\n\n'));
    unsentTexts.write('draft', draftKey, null);
  }
}

/**
 * Moves the texts that earlier versions have stored for this account to `target`. Ignores entries in an unknown format.
 */
export async function migrateUnsentTexts(accountId: string, target: UnsentTexts): Promise<void> {
  const storage = getWindowStorage('localStorage');
  const records = (key: string) =>
    Object.entries(parseStoredRecord(readStoredText(storage, key)) ?? {});
  const movedEntries: [key: string, text: string | null][] = [];
  const moveText = (...[kind, place, text]: Parameters<UnsentTexts['write']>) => {
    if (target.read(kind, place) === null) target.write(kind, place, text);
  };

  joinDraftsOfChats(target);
  const drafts = records(DRAFTS_KEY);
  const accountPrefix = `${accountId}/`;
  for (const [scopeKey, text] of drafts) {
    if (!scopeKey.startsWith(accountPrefix)) continue;
    moveText(
      'draft',
      removeProjectIdFromDraftKey(scopeKey.slice(accountPrefix.length)),
      String(text),
    );
  }
  const others = drafts.filter(([scopeKey]) => !scopeKey.startsWith(accountPrefix));
  if (others.length < drafts.length) {
    movedEntries.push([
      DRAFTS_KEY,
      others.length > 0 ? JSON.stringify(Object.fromEntries(others)) : null,
    ]);
  }
  for (const [conversationId, pending] of records(getUnsentPromptsKey(accountId))) {
    moveText('unsent', conversationId, JSON.stringify(pending));
    movedEntries.push([getUnsentPromptsKey(accountId), null]);
  }
  const { byConversation } = parseStoredRecord(readStoredText(storage, SETUPS_KEY)) ?? {};
  for (const [conversationId, setup] of Object.entries(
    isRecord(byConversation) ? byConversation : {},
  )) {
    moveText('setup', conversationId, JSON.stringify(setup));
    movedEntries.push([SETUPS_KEY, null]);
  }
  const history = readStoredText(storage, HISTORY_KEY);
  if (history) {
    moveText('sent', '', history);
    movedEntries.push([HISTORY_KEY, null]);
  }
  for (const key of Object.keys(storage ?? {})) {
    if (!key.startsWith(RECALL_PREFIX + JSON.stringify([accountId]).slice(0, -1))) continue;
    const [, conversationId] = JSON.parse(key.slice(RECALL_PREFIX.length));
    moveText('recall', conversationId, readStoredText(storage, key));
    movedEntries.push([key, null]);
  }
  if (movedEntries.length === 0) return;
  const isSaved = await target.save();
  if (!isSaved) return;
  for (const [key, text] of movedEntries) writeStoredText(storage, key, text);
}
