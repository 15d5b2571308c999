import { useMemo, useState } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const NONE: readonly Conversation[] = [];

/**
 * The chats on show, and all that have been at work since the start. To learn what waits in a chat
 * costs a request: those of a hundred other projects would be thousands.
 */
export function useFollowedChats(
  pinned: readonly Conversation[],
  recent: readonly Conversation[] = NONE,
  loaded: readonly Conversation[],
  busyMap: Readonly<Record<string, boolean>>,
): readonly Conversation[] {
  const [worked] = useState(() => new Set<string>());
  return useMemo(() => {
    for (const id of Object.keys(busyMap)) if (busyMap[id]) worked.add(id);
    const shown = [...pinned, ...recent];
    const shownIds = new Set(shown.map(({ id }) => id));
    return [...shown, ...loaded.filter(({ id }) => worked.has(id) && !shownIds.has(id))];
  }, [pinned, recent, loaded, busyMap, worked]);
}
