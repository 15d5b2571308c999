import { useMemo, useState } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const NO_CHATS: readonly Conversation[] = [];

export function useChatsToCheckForAttention(
  pinned: readonly Conversation[],
  recent: readonly Conversation[] = NO_CHATS,
  loaded: readonly Conversation[],
  busyMap: Readonly<Record<string, boolean>>,
): readonly Conversation[] {
  const [idsThatWereRunning] = useState(() => new Set<string>());
  return useMemo(() => {
    for (const [id, isBusy] of Object.entries(busyMap)) {
      if (isBusy) idsThatWereRunning.add(id);
    }
    const visibleChats = [...pinned, ...recent];
    const shownIds = new Set(visibleChats.map(({ id }) => id));
    return [
      ...visibleChats,
      ...loaded.filter(({ id }) => idsThatWereRunning.has(id) && !shownIds.has(id)),
    ];
  }, [pinned, recent, loaded, busyMap, idsThatWereRunning]);
}
