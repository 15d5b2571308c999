/*
 * Keeps a provisional name for each chat, both in a published map and in the account's kept texts.
 * The first prompt with text sets it, and later prompts don't replace it. Once the hook sees a
 * title, it erases the name in both places.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { truncateText } from '../../../base/common/truncate-text';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../services/snapshot-store';

const MAX_CHARS = 160;

const previews = createSnapshotStore<ReadonlyMap<string, string | null>>(new Map());

const readPreview = (conversationId: string): string | null =>
  previews.getSnapshot().get(conversationId) ?? getUnsentTexts().read('preview', conversationId);

/**
 * The kept text is written before publishing, because subscribers then read again, and a null in
 * the map makes `readPreview` fall through to the kept text.
 */
function writePreview(conversationId: string, preview: string | null): void {
  getUnsentTexts().write('preview', conversationId, preview);
  previews.publish((current) => new Map(current).set(conversationId, preview));
}

/** Stores the first line of a chat's first prompt. It is the chat's name until there is a title. */
export function rememberPromptPreview(conversationId: string, prompt: string): void {
  const line = prompt.trim().split(/\r|\n/, 1)[0]?.trim();
  if (!line || readPreview(conversationId) !== null) return;
  writePreview(
    conversationId,
    line.length > MAX_CHARS ? `${truncateText(line, MAX_CHARS)}…` : line,
  );
}

export function usePromptPreview(
  conversationId: string,
  title: string | null | undefined,
): string | null {
  useEffect(() => {
    if (title && readPreview(conversationId) !== null) writePreview(conversationId, null);
  }, [conversationId, title]);
  return useSyncExternalStore(previews.subscribe, () =>
    title ? null : readPreview(conversationId),
  );
}
