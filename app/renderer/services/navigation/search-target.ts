import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../snapshot-store';

/** The message to which a chat should scroll, because the user has opened it from a search result or a link. */
export interface SearchTarget {
  conversationId: string;
  messageId: string;
  /** Increases with each request, so that the chat also scrolls if the user opens the same message again. */
  revision: number;
}

const store = createSnapshotStore<SearchTarget | null>(null);
let revision = 0;

/**
 * Makes a chat scroll to a message. If `messageId` is null, cancels the last such request, even if it was for another
 * chat.
 */
export function setSearchTarget(conversationId: string, messageId: string | null): void {
  store.publish(messageId ? { conversationId, messageId, revision: ++revision } : null);
}

export const getSearchTarget = store.getSnapshot;

export function useSearchTarget(conversationId: string | null): SearchTarget | null {
  const target = useSyncExternalStore(store.subscribe, store.getSnapshot);
  return target?.conversationId === conversationId ? target : null;
}
