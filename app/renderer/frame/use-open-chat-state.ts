import { useCallback, useMemo, useState, useSyncExternalStore } from 'react';
import type { LatestUserTurn } from '../chat/chat-page-props';
import { isDraftSessionKey } from '../services/navigation/chat-session-key';
import { createSnapshotStore } from '../services/snapshot-store';
import { getChatTitleProps, optimisticChat } from './chat-title';
import type { Workspace } from './selection/use-workspace';

/** Returns the open chat's title and state, for the sidebar and other parts of the window. */
export function useCurrentChatState({ selection, conversation }: Workspace) {
  const [latestUserTurnChannel] = useState(() => createSnapshotStore<LatestUserTurn | null>(null));
  const isNamed = Boolean(conversation?.title) && !isDraftSessionKey(selection.sessionKey);
  // Only a new or untitled chat shows its latest prompt in place of a title. For other chats, this stays null, so that
  // new prompts don't cause a rendering.
  const latestTurn = useSyncExternalStore(latestUserTurnChannel.subscribe, () =>
    isNamed ? null : latestUserTurnChannel.getSnapshot(),
  );
  const conversationId = conversation?.id;
  const { sessionKey } = selection;
  const [busySession] = useState(() => createSnapshotStore<string | null>(null));
  return {
    /**
     * Whether the open chat is busy. Only the sidebar subscribes to this, so that nothing else is rendered when it
     * changes.
     */
    busy: useMemo(
      () => ({
        subscribe: busySession.subscribe,
        getSnapshot: () => busySession.getSnapshot() === sessionKey,
      }),
      [busySession, sessionKey],
    ),
    /** Returns the latest prompt of the open chat, which is used to generate the texts of pull requests. */
    latestUserText: useCallback(() => {
      const turn = latestUserTurnChannel.getSnapshot();
      return conversationId && turn?.conversationId === conversationId ? turn.text : null;
    }, [latestUserTurnChannel, conversationId]),
    title: getChatTitleProps(selection, conversation, latestTurn),
    optimisticChat: optimisticChat(selection, conversation, latestTurn),
    /** Callbacks with which the chat page reports its latest prompt and whether it is busy. */
    reports: {
      latestUserTurnChannel,
      onBusyChange: useCallback(
        (isBusy: boolean) => busySession.publish(isBusy ? sessionKey : null),
        [busySession, sessionKey],
      ),
    },
  };
}
