import { useCallback, useMemo, useState, useSyncExternalStore } from 'react';
import type { LatestUserTurn } from '../chat/chat-page-props';
import { isDraftSessionKey } from '../services/navigation/chat-session-key';
import { createSnapshotStore } from '../services/snapshot-store';
import { chatTitle, optimisticChat } from './chat-title';
import type { Workspace } from './selection/use-workspace';

/** What the open chat tells the other screens of itself. */
export function useChatNews({ selection, conversation }: Workspace) {
  const [latestUserTurnChannel] = useState(() => createSnapshotStore<LatestUserTurn | null>(null));
  // All screens are drawn with it: a chat that has its name has no need of that.
  const isNamed = Boolean(conversation?.title) && !isDraftSessionKey(selection.sessionKey);
  const latestTurn = useSyncExternalStore(latestUserTurnChannel.subscribe, () =>
    isNamed ? null : latestUserTurnChannel.getSnapshot(),
  );
  const conversationId = conversation?.id;
  const { sessionKey } = selection;
  const [busySession] = useState(() => createSnapshotStore<string | null>(null));
  return {
    /** For the sidebar alone: the other screens are not drawn with it. */
    busy: useMemo(
      () => ({
        subscribe: busySession.subscribe,
        // The page that was left says nothing of the next one.
        getSnapshot: () => busySession.getSnapshot() === sessionKey,
      }),
      [busySession, sessionKey],
    ),
    /** What an action on the chat's changes may be called after. */
    latestUserText: useCallback(() => {
      const turn = latestUserTurnChannel.getSnapshot();
      return conversationId && turn?.conversationId === conversationId ? turn.text : null;
    }, [latestUserTurnChannel, conversationId]),
    title: chatTitle(selection, conversation, latestTurn),
    optimisticChat: optimisticChat(selection, conversation, latestTurn),
    told: {
      latestUserTurnChannel,
      onBusyChange: useCallback(
        (isBusy: boolean) => busySession.publish(isBusy ? sessionKey : null),
        [busySession, sessionKey],
      ),
    },
  };
}
