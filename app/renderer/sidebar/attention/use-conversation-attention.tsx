/*
 * Connects one AttentionTracker to React. The provider component feeds it the listed chats,
 * permission requests, environment requests and realtime events, and the hook lets each chat read
 * its own marker from the tracker's snapshot. The tracker lives as long as the provider and is
 * passed down by context, so marker changes reach the chats through the store subscription and not
 * through a new context value.
 */
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import { usePermissionRequests } from '../../conversation/permissions/use-open-questions';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getWindowStorage } from '../../services/navigation/window-storage';
import { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { AttentionTracker } from './attention-tracker';
import type { ConversationAttention } from './conversation-attention';
import { SeenAttention } from './seen-attention';

const CHECK_MS = 60_000;

/**
 * Returns null if the API is unavailable, the answer is unsuccessful or nothing is pending.
 */
async function readInput(conversationId: string): Promise<string | null> {
  const answer = await getBrowserWorkspacesApi()?.getPendingEnvRequest(conversationId);
  return (answer?.success && answer.request?.requestId) || null;
}

const TrackerContext = createContext<AttentionTracker | null>(null);

interface ConversationAttentionTrackerProps {
  conversations: readonly Conversation[];
  busyMap: Readonly<Record<string, boolean>>;
  /** The ID of the open chat. */
  activeId: string | null;
  userId: string;
  children: ReactNode;
}

/** Ignores later changes of `userId`, so each user needs a new instance of this component. */
export function ConversationAttentionTracker({
  conversations,
  busyMap,
  activeId,
  userId,
  children,
}: ConversationAttentionTrackerProps) {
  // The initializer runs only on mount, so the tracker keeps its state across renders.
  const [tracker] = useState(
    () =>
      new AttentionTracker(new SeenAttention(userId, getWindowStorage('localStorage')), readInput),
  );
  const questions = usePermissionRequests();
  useEffect(() => {
    // While there is no list of questions, the tracker keeps what it was last given. An empty list
    // is passed on and clears the requests.
    if (questions) tracker.setPermissionRequests(questions);
  }, [tracker, questions]);
  useEffect(() => {
    // Chats that stopped stay in `busyMap` with the value false, so the keys alone don't tell
    // which ones are running.
    const running = Object.keys(busyMap).filter((id) => busyMap[id]);
    tracker.list(conversations, new Set(running), activeId);
  }, [tracker, conversations, busyMap, activeId]);

  useEffect(() => {
    const check = () => void tracker.check();
    const handleActivity = ({ conversationId }: { conversationId: string }) =>
      tracker.handleActivity(conversationId);
    // Without the API there is nothing to subscribe to, and `unsubscribe` stays undefined, hence
    // the optional call in the cleanup.
    const unsubscribe = getBrowserWorkspacesApi()?.onEnvRequestChanged(
      ({ conversationId, request }) =>
        tracker.setInputRequest(conversationId, request?.requestId ?? null),
    );
    // The handlers are kept in constants because `off` and `removeEventListener` need the same
    // function that was registered.
    userRealtimeChannel.on('reconcileRequired', check);
    userRealtimeChannel.on('conversationActivityChanged', handleActivity);
    document.addEventListener('visibilitychange', tracker.publish);
    const timer = setInterval(check, CHECK_MS);
    return () => {
      userRealtimeChannel.off('reconcileRequired', check);
      userRealtimeChannel.off('conversationActivityChanged', handleActivity);
      document.removeEventListener('visibilitychange', tracker.publish);
      clearInterval(timer);
      unsubscribe?.();
    };
  }, [tracker]);
  return <TrackerContext value={tracker}>{children}</TrackerContext>;
}

/**
 * Used outside the provider. It is defined at module level because React subscribes again whenever
 * the subscribe function changes.
 */
const subscribeToNothing = () => () => {};

/**
 * Returns the attention marker of this chat, such as the one for an unread error. Returns undefined if there is none.
 */
export function useConversationAttention(
  conversationId: string,
): ConversationAttention | undefined {
  const tracker = useContext(TrackerContext);
  // React compares snapshots by identity, so a chat is only rendered again if its own entry in the
  // map is a different object.
  return useSyncExternalStore(tracker?.attention.subscribe ?? subscribeToNothing, () =>
    tracker?.attention.getSnapshot().get(conversationId),
  );
}
