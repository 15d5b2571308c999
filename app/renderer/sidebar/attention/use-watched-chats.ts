import { useMemo, useState } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const NO_CHATS: readonly Conversation[] = [];

/**
 * Returns the visible chats, and those loaded chats whose agents have worked since the sidebar was opened. The sidebar
 * checks all of them for new results.
 */
export function useVisibleAndRecentlyBusyChats(
  pinnedChats: readonly Conversation[],
  recentChats: readonly Conversation[] = NO_CHATS,
  loadedChats: readonly Conversation[],
  isBusyByChatId: Readonly<Record<string, boolean>>,
): readonly Conversation[] {
  const [idsEverBusy] = useState(() => new Set<string>());
  return useMemo(() => {
    for (const [id, isBusy] of Object.entries(isBusyByChatId)) {
      if (isBusy) idsEverBusy.add(id);
    }
    const visibleChats = [...pinnedChats, ...recentChats];
    const shownIds = new Set(visibleChats.map(({ id }) => id));
    return [
      ...visibleChats,
      ...loadedChats.filter(({ id }) => idsEverBusy.has(id) && !shownIds.has(id)),
    ];
  }, [pinnedChats, recentChats, loadedChats, isBusyByChatId, idsEverBusy]);
}
