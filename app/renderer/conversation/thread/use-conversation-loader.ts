/*
 * Opens one `ConversationLoader` for each conversation ID and closes it when the ID changes or the
 * page is removed. The loader writes into the shared thread and reports its status here, where it
 * is combined with that of the conversation's metadata. The current loader is held in a ref,
 * through which the returned functions reach it, so they stay the same objects and do nothing
 * while no conversation is open. Rendered states are handed back to the loader for storing, and a
 * newer state that was never rendered is stored just before closing.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { useOnAuthRecovered } from '../../services/session/on-auth-recovered';
import { isSameJson } from '../actor/same-json';
import { useConversationMetadata } from '../records/use-conversation-metadata';
import type {
  ChatThread,
  ConversationBootstrapCache,
  ConversationThreadStore,
  ProjectionSignal,
} from './chat-thread';
import { ConversationLoader, type LoaderStatus } from './conversation-loader';
import type { ConversationThread } from './conversation-thread';

type LoadedConversation = Pick<
  ChatThread,
  | 'conversation'
  | 'setConversation'
  | 'isLoading'
  | 'isLoadingOlder'
  | 'hasMoreOlder'
  | 'error'
  | 'reloadProjection'
  | 'receiveProjection'
  | 'requestProjectionSync'
  | 'loadOlder'
  | 'loadWhole'
>;

const IDLE: LoaderStatus = { isLoading: false, isLoadingOlder: false, error: null };

/** Loads the conversation of a chat page, and keeps it in sync with the cloud service. */
export function useConversationLoader(
  conversationId: string | null,
  { thread, state }: { thread: ConversationThread; state: ConversationThreadStore['state'] },
  cache: ConversationBootstrapCache,
  onProjection: (projection: ActorProjection, source: 'live' | 'history') => void,
): LoadedConversation {
  const metadata = useConversationMetadata(conversationId);
  const loader = useRef<ConversationLoader | null>(null);
  // Starts as loading only if there is a conversation that isn't cached, so the first render
  // already shows the right status.
  const [status, setStatus] = useState<LoaderStatus>(() => ({
    ...IDLE,
    isLoading: conversationId !== null && cache.get(conversationId) === null,
  }));
  const reportProjection = useEffectEvent(onProjection);
  const { writeToken } = metadata;
  // The thread can be ahead of the rendered `state`, because changes that affect only answer texts
  // don't cause a render. Without this step, such text would be missing from what is stored when
  // the conversation is left.
  const storeUnrenderedState = useEffectEvent(() => {
    const newest = thread.readState();
    if (newest !== state) loader.current?.storeRenderedState(newest, writeToken);
  });

  // Runs before the page is painted, so that the page never shows the rows of another conversation.
  useLayoutEffect(() => {
    if (conversationId === null) {
      // Resets the thread only if it still holds a conversation, so a page that starts as a new
      // chat causes no needless change.
      if (thread.readState().conversationId !== null) thread.reset();
      setStatus(IDLE);
      return;
    }
    const opened = new ConversationLoader({
      conversationId,
      thread,
      cache,
      onProjection: (projection, source) => reportProjection(projection, source),
      onStatus: (change) =>
        setStatus((shown) => {
          // A change may contain only some fields: `{ isLoading: false }` leaves `error` as it
          // was. Returning the shown object when the result is equal avoids a render.
          const next = { ...shown, ...change };
          return isSameJson(shown, next) ? shown : next;
        }),
    });
    loader.current = opened;
    return () => {
      // Must run before the ref is cleared, as it stores through `loader.current`.
      storeUnrenderedState();
      loader.current = null;
      opened.close();
    };
  }, [conversationId, thread, cache]);

  // Layout effects run before this one, so the loader for the current conversation is already in
  // the ref.
  useEffect(() => loader.current?.storeRenderedState(state, writeToken), [state, writeToken]);
  useOnAuthRecovered(() => loader.current?.refresh());

  const [operations] = useState(() => ({
    reloadProjection: async () => loader.current?.reload(),
    receiveProjection: (projection: ActorProjection) =>
      loader.current?.receiveProjection(projection),
    requestProjectionSync: (signal: ProjectionSignal) => loader.current?.receiveSignal(signal),
    loadOlder: async () => loader.current?.loadOlder(),
    // Without a loader there is nothing left to load, so the result is true. A `false` from the
    // loader is kept, because `??` replaces only null and undefined.
    loadWhole: async (abortSignal: AbortSignal) =>
      (await loader.current?.loadWhole(abortSignal)) ?? true,
  }));

  // Older rows aren't offered while a search window is shown. An error of the loader takes
  // precedence, and one of the metadata counts only while no conversation is known.
  return {
    ...operations,
    conversation: metadata.conversation,
    setConversation: metadata.setConversation,
    isLoading: status.isLoading || metadata.isLoading,
    isLoadingOlder: status.isLoadingOlder,
    hasMoreOlder: state.hasMore && !state.searchWindow,
    error: status.error ?? (metadata.conversation ? null : metadata.error),
  };
}
