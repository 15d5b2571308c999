import { useMemo, useState } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const NO_CHATS: readonly Conversation[] = [];

export function useVisibleAndRecentlyBusyChats(
  pinnedChats: readonly Conversation[],
  recentChats: readonly Conversation[] = NO_CHATS,
  loadedChats: readonly Conversation[],
  isBusyByChatId: Readonly<Record<string, boolean>>,
): readonly Conversation[] {
  const [idsThatWereRunning] = useState(() => new Set<string>());
  return useMemo(() => {
    for (const [id, isBusy] of Object.entries(isBusyByChatId)) {
      if (isBusy) idsThatWereRunning.add(id);
    }
    const visibleChats = [...pinnedChats, ...recentChats];
    const shownIds = new Set(visibleChats.map(({ id }) => id));
    return [
      ...visibleChats,
      ...loadedChats.filter(({ id }) => idsThatWereRunning.has(id) && !shownIds.has(id)),
    ];
  }, [pinnedChats, recentChats, loadedChats, isBusyByChatId, idsThatWereRunning]);
}
