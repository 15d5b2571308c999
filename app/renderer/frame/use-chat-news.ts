import { useState, useSyncExternalStore } from 'react';
import type { LatestUserTurn } from '../regions';
import { createSnapshotStore } from '../services/snapshot-store';
import { chatTitle, optimisticChat } from './chat-title';
import type { Workspace } from './selection/use-workspace';

/** What the open chat tells the other screens of itself. */
export function useChatNews({ selection, conversation }: Workspace) {
  const [latestUserTurnChannel] = useState(() => createSnapshotStore<LatestUserTurn | null>(null));
  const latestTurn = useSyncExternalStore(
    latestUserTurnChannel.subscribe,
    latestUserTurnChannel.getSnapshot,
  );
  const [isBusy, onBusyChange] = useState(false);
  return {
    isBusy,
    /** What an action on the chat's changes may be called after. */
    latestUserText:
      conversation && latestTurn?.conversationId === conversation.id ? latestTurn.text : null,
    title: chatTitle(selection, conversation, latestTurn),
    optimisticChat: optimisticChat(selection, latestTurn),
    told: { latestUserTurnChannel, onBusyChange },
  };
}
