/*
 * Keeps texts that were typed but not sent in two browser storages: drafts for existing
 * conversations in `localStorage`, and drafts without a conversation yet in `sessionStorage`.
 * Reading and writing both go through `keptDrafts`, which picks the entries that belong in the
 * storage at hand, so the same mixed record can be passed to both write functions.
 * `withComposerDraft` only returns a new record; nothing is stored until a write function is
 * called.
 */
import { isDraftSessionKey, projectScope } from './chat-session-key';
import {
  parseStoredRecord,
  readStored,
  type StoredTexts,
  windowStorage,
  writeStored,
} from './window-storage';

/** Texts that were begun and not sent, by the scope they belong to. */
export type ComposerDrafts = Record<string, string>;

const LASTING_DRAFTS_KEY = 'chat.composerDrafts';
const SESSION_DRAFTS_KEY = 'chat.composerSessionDrafts';
const NEW_CONVERSATION = 'new-conversation';
const KEPT_DRAFTS = 50;

/**
 * A null conversation ID gives a key that ends in `:new-conversation`, the ending by which
 * `isSessionOnlyDraftKey` recognizes it.
 */
export const composerDraftScopeKey = (projectId: string | null, conversationId: string | null) =>
  `${projectScope(projectId)}:${conversationId ?? NEW_CONVERSATION}`;

/** The draft of a conversation that does not exist yet ends with the window. */
export const isSessionOnlyDraftKey = (key: string) =>
  key.endsWith(`:${NEW_CONVERSATION}`) || isDraftSessionKey(key);

export function withComposerDraft(
  drafts: ComposerDrafts,
  key: string,
  text: string,
): ComposerDrafts {
  if (text) return { ...drafts, [key]: text };
  const { [key]: _, ...others } = drafts;
  return others;
}

function keptDrafts(drafts: Record<string, unknown>, isSessionOnly: boolean): ComposerDrafts {
  // Drops texts of mere whitespace, which `withComposerDraft` still keeps in memory.
  const kept = Object.entries(drafts).filter(
    (entry): entry is [string, string] =>
      typeof entry[1] === 'string' &&
      entry[1].trim() !== '' &&
      isSessionOnlyDraftKey(entry[0]) === isSessionOnly,
  );
  // Entries come in the order in which their keys were added, so of 52 drafts the first 2 are
  // dropped.
  return Object.fromEntries(kept.slice(-KEPT_DRAFTS));
}

function read(storage: StoredTexts | null, key: string, isSessionOnly: boolean): ComposerDrafts {
  return keptDrafts(parseStoredRecord(readStored(storage, key)) ?? {}, isSessionOnly);
}

function write(
  storage: StoredTexts | null,
  key: string,
  drafts: ComposerDrafts,
  isSessionOnly: boolean,
): void {
  const kept = keptDrafts(drafts, isSessionOnly);
  // Null removes the stored entry, so that no empty record stays behind.
  writeStored(storage, key, Object.keys(kept).length > 0 ? JSON.stringify(kept) : null);
}

export const readComposerDrafts = (storage = windowStorage('localStorage')) =>
  read(storage, LASTING_DRAFTS_KEY, false);

export const writeComposerDrafts = (
  drafts: ComposerDrafts,
  storage = windowStorage('localStorage'),
) => write(storage, LASTING_DRAFTS_KEY, drafts, false);

export const readSessionComposerDrafts = (storage = windowStorage('sessionStorage')) =>
  read(storage, SESSION_DRAFTS_KEY, true);

export const writeSessionComposerDrafts = (
  drafts: ComposerDrafts,
  storage = windowStorage('sessionStorage'),
) => write(storage, SESSION_DRAFTS_KEY, drafts, true);
