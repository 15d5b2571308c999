import { useMemo, useState } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const NO_CHATS: readonly Conversation[] = [];

/**
 * Returns the chats that are checked for markers: those in the visible lists, and all that have been running since the
 * start. Checking takes a request for each chat, and there may be thousands.
 */
export function useWatchedChats(
  pinned: readonly Conversation[],
  recent: readonly Conversation[] = NO_CHATS,
  loaded: readonly Conversation[],
  busyMap: Readonly<Record<string, boolean>>,
): readonly Conversation[] {
  const [everRunning] = useState(() => new Set<string>());
  return useMemo(() => {
    for (const id of Object.keys(busyMap)) if (busyMap[id]) everRunning.add(id);
    const shown = [...pinned, ...recent];
    const shownIds = new Set(shown.map(({ id }) => id));
    return [...shown, ...loaded.filter(({ id }) => everRunning.has(id) && !shownIds.has(id))];
  }, [pinned, recent, loaded, busyMap, everRunning]);
}
