import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../snapshot-store';

/** The message to which a chat should scroll, because the user has opened it from a search result or a link. */
export interface SearchTarget {
  conversationId: string;
  messageId: string;
  /** The text in the message to which the chat should scroll. Null for the beginning of the message. */
  text: string | null;
  /** Increases with each request, so that the chat also scrolls if the user opens the same message again. */
  revision: number;
}

const store = createSnapshotStore<SearchTarget | null>(null);
let revision = 0;

/**
 * Makes a chat scroll to a message, or to a text in it. If `messageId` is null, cancels the last such request, even if
 * it was for another chat.
 */
export function setSearchTarget(
  conversationId: string,
  messageId: string | null,
  text: string | null = null,
): void {
  store.publish(messageId ? { conversationId, messageId, text, revision: ++revision } : null);
}

export const getSearchTarget = store.getSnapshot;

export function useSearchTarget(conversationId: string | null): SearchTarget | null {
  const target = useSyncExternalStore(store.subscribe, store.getSnapshot);
  return target?.conversationId === conversationId ? target : null;
}
