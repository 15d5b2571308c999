/*
 * Ties one `ChatViewport` and one `OlderMessageLoader`, both created at the first render and then
 * kept, to the DOM and to changing inputs. Effects pass the state of the conversation on to them,
 * and listeners report size changes, scrolling and the browser's return online. Their callbacks
 * read the inputs through `latest`, so neither object has to be created again when an input
 * changes. The caller has to attach both returned refs, because the listeners are set up only if
 * both elements exist.
 */
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import { observeSize, prefersReducedMotion } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import { ChatViewport } from './chat-viewport';
import { OlderMessageLoader } from './older-message-loader';
import { forgetScrollAnchor, readScrollAnchor, storeScrollAnchor } from './scroll-anchors';
import { watchScrollIntent } from './scroll-intent';

export interface ChatViewportInputs {
  /** The ID of the conversation. Null while a new chat has none yet. */
  conversationId: string | null;
  /** Identifies the user whose reading position is stored. */
  viewportScopeId: string;
  messages: readonly TranscriptRow[];
  isLoadingConversation: boolean;
  hasCachedConversation?: boolean;
  isLoadingOlder: boolean;
  hasMoreOlder: boolean;
  loadOlder(): void;
}

export const useIsViewportReady = ({ ready }: ChatViewport): boolean =>
  useSyncExternalStore(ready.subscribe, ready.getSnapshot);

/**
 * Manages the scroll position of a chat's transcript. The conversation must stay the same while the component is
 * mounted.
 */
export function useChatViewport(inputs: ChatViewportInputs) {
  const { conversationId, messages, isLoadingConversation, hasCachedConversation } = inputs;
  const messagesContainerRef = useRef<HTMLElement>(null);
  const chatThreadRef = useRef<HTMLDivElement>(null);
  const latest = useLatest(inputs);
  const [viewport] = useState(() => {
    // Looks up the IDs at each call, since a new chat can get its conversation ID after the
    // viewport was created.
    const ids = () => [latest().viewportScopeId, latest().conversationId] as const;
    return new ChatViewport({
      memory: {
        read: () => readScrollAnchor(...ids()),
        store: (snapshot) => storeScrollAnchor(...ids(), snapshot),
        forget: () => forgetScrollAnchor(...ids()),
      },
      requestFrame: (run) => requestAnimationFrame(run),
      prefersReducedMotion,
    });
  });

  // An empty list means an empty chat only once loading has ended. While a conversation without a
  // cache is loading, this stays false.
  const isOpen =
    !conversationId || hasCachedConversation || (!isLoadingConversation && messages.length === 0);
  useLayoutEffect(() => {
    if (isOpen) viewport.showEmpty();
  }, [viewport, isOpen]);

  const canLoad = !inputs.isLoadingOlder && !isLoadingConversation && inputs.hasMoreOlder;
  const [older] = useState(() => new OlderMessageLoader(() => messagesContainerRef.current));
  // Changes when rows are added at either end: `a:10` becomes `b:30` after 20 older rows, and
  // `a:11` after one new row.
  const oldest = messages[0] ? `${messages[0].rowId}:${messages.length}` : null;
  useEffect(() => {
    const show = () =>
      older.show({
        key: oldest,
        canLoad: canLoad && viewport.ready.getSnapshot(),
        load: () => latest().loadOlder(),
      });
    show();
    // `ready` can change without a render, so the loader is told again on each change. Otherwise
    // it would keep the `canLoad` from the effect's last run.
    return viewport.ready.subscribe(show);
  }, [viewport, older, oldest, canLoad, latest]);

  useEffect(() => {
    const scroller = messagesContainerRef.current;
    const thread = chatThreadRef.current;
    if (!scroller || !thread) return;
    const stopObserving = observeSize([scroller, thread], () => {
      viewport.resized();
      older.fill();
    });
    const stopFollowing = watchScrollIntent(scroller, viewport, older.loadNearTop);
    window.addEventListener('online', older.retry);
    return () => {
      stopObserving();
      stopFollowing();
      window.removeEventListener('online', older.retry);
      older.dispose();
    };
  }, [viewport, older]);

  return {
    /** References to the scroll container (class `chat-thread-scroll`) and to its content. */
    messagesContainerRef,
    chatThreadRef,
    viewport,
    scrollState: viewport.scrollState,
    followLatest: viewport.followLatest,
    navigateToSection: viewport.navigateToSection,
  };
}
