import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../snapshot-store';

/** The message that a search or a link asked to show. */
export interface SearchTarget {
  conversationId: string;
  messageId: string;
  /** Tells two jumps to the same message apart. */
  revision: number;
}

const store = createSnapshotStore<SearchTarget | null>(null);
let revision = 0;

/** Without a message the window no longer looks for any, whatever its conversation. */
export function setSearchTarget(conversationId: string, messageId: string | null): void {
  store.publish(messageId ? { conversationId, messageId, revision: ++revision } : null);
}

export const getSearchTarget = store.getSnapshot;

export function useSearchTarget(conversationId: string | null): SearchTarget | null {
  const target = useSyncExternalStore(store.subscribe, store.getSnapshot);
  return target?.conversationId === conversationId ? target : null;
}
