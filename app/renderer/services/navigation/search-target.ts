import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../snapshot-store';

/** The message that a chat should scroll to after the user has opened a search result or a link. */
export interface SearchTarget {
  conversationId: string;
  messageId: string;
  /** Increases with each jump, so that the chat also scrolls if the user opens the same message again. */
  revision: number;
}

const store = createSnapshotStore<SearchTarget | null>(null);
let revision = 0;

/** Makes a chat scroll to a message. If `messageId` is null, cancels the last jump, even if it was in another chat. */
export function setSearchTarget(conversationId: string, messageId: string | null): void {
  store.publish(messageId ? { conversationId, messageId, revision: ++revision } : null);
}

export const getSearchTarget = store.getSnapshot;

export function useSearchTarget(conversationId: string | null): SearchTarget | null {
  const target = useSyncExternalStore(store.subscribe, store.getSnapshot);
  return target?.conversationId === conversationId ? target : null;
}
