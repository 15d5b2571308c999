/*
 * Renders the pinned and recent chats of the open project, with a button below each list that has
 * a further page. `getRecentsContent` decides what the recent section shows, and a chat that is
 * still being created comes first among its rows. The same order of IDs feeds the rows' animation
 * and the hook that keeps the focus, so it must match what the two `VirtualizedRows` draw.
 * `MoreButton` holds back a click until the lists are idle.
 */
import { type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useChatsWaitingForUser } from '../../conversation/permissions/use-open-questions';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { ChatSkeletonList } from '../rows/chat-skeleton-list';
import { OptimisticChatRow } from '../rows/optimistic-chat-row';
import { SidebarSectionToggle } from '../rows/sidebar-section-toggle';
import { useConversationReorderAnimation } from '../rows/use-conversation-reorder-animation';
import { useKeepFocusOnMovedChatRow } from '../rows/use-row-focus';
import { VirtualizedRows } from '../rows/virtualized-rows';
import type { SidebarSectionState } from '../sidebar-state';
import { PendingQuestionDot } from './pending-question-dot';
import { getChatBeingCreated, getRecentsContent, type ChatLists as Lists } from './visible-chats';

interface ChatListsProps {
  lists: Lists;
  isPinnedCollapsed: boolean;
  /**
   * Null until the scrolling element exists. The animation and the focus hook do nothing until
   * then.
   */
  scroller: HTMLElement | null;
  renderRow(conversation: Conversation, top: number): ReactNode;
  onTogglePinned(): void;
  onLoadMore(): void;
  onLoadMorePinned(): void;
}

const getIds = ({ conversations }: SidebarSectionState) => conversations.map(({ id }) => id);

/**
 * The callers use the project's ID as the key, so switching to another project discards a click
 * that is still waiting.
 */
function MoreButton({
  list,
  state: { isLoading, isLoadingMore },
  isRefreshing,
  label,
  onClick,
}: {
  list: string;
  state: SidebarSectionState;
  /**
   * Whether a list of chats is being refreshed. If the user clicks “More chats” in the meantime, the next chats are
   * loaded after the refresh.
   */
  isRefreshing: boolean;
  label: string;
  onClick(): void;
}) {
  // Combines this list's own loading with the refresh that the caller reports. For the recent
  // chats, that is the refresh of the pinned list.
  const isBusy = isLoading || isLoadingMore || isRefreshing;
  // Whether the user has clicked to load more chats while the lists were being loaded or refreshed. The chats are then
  // loaded afterwards.
  const [isRequested, setIsRequested] = useState(false);
  // An effect event calls the latest `onClick` without being a dependency, so a new function from
  // the parent doesn't run the effect again.
  const loadMore = useEffectEvent(onClick);
  useEffect(() => {
    // Runs after a click and again when the lists become idle. If they are idle at the click, the
    // loading starts right away.
    if (!isRequested || isBusy) return;
    // Cleared before loading. Otherwise the request would still be set when `isBusy` turns false
    // again, and another page would be loaded.
    setIsRequested(false);
    loadMore();
  }, [isRequested, isBusy]);
  return (
    // Uses `aria-disabled` instead of `disabled`, so that the button keeps the keyboard focus.
    <button
      type="button"
      aria-disabled={isBusy}
      data-more={list}
      className="sidebar__more"
      onClick={() => {
        // `aria-disabled` doesn't stop clicks, so this check has to. A click during a refresh
        // counts, but one while the next page is loading doesn't.
        if (!isLoadingMore) setIsRequested(true);
      }}
    >
      {isLoadingMore || isRequested ? 'Loading...' : label}
    </button>
  );
}

/** The lists of the open project's pinned and recent chats. */
export function ChatLists({
  lists,
  isPinnedCollapsed,
  scroller,
  renderRow,
  onTogglePinned,
  onLoadMore,
  onLoadMorePinned,
}: ChatListsProps) {
  const { activeProjectId, pinned, recent } = lists;
  const view = getRecentsContent(lists);
  const optimisticChat = getChatBeingCreated(lists);
  const optimisticId = optimisticChat?.id;
  const waiting = useChatsWaitingForUser();
  // Only needed for the mark on the collapsed heading, since the rows that would show the waiting
  // chat are hidden then.
  const isPinnedAsking = pinned.conversations.some(({ id }) =>
    waiting.some(({ conversationId }) => conversationId === id),
  );
  // An empty pinned list hides the whole section with its heading, whether it is collapsed or not.
  const isPinnedShown = pinned.conversations.length > 0 && !isPinnedCollapsed;
  // Memoized because the animation runs again for each new `order` object. A collapsed pinned list
  // counts as empty. When it is expanded, its rows have no old positions, so no row glides.
  const order = useMemo(
    () => ({
      pinned: isPinnedShown ? getIds(pinned) : [],
      recent: [...(optimisticId ? [optimisticId] : []), ...getIds(recent)],
    }),
    [isPinnedShown, pinned, recent, optimisticId],
  );
  useConversationReorderAnimation(scroller, order);
  useKeepFocusOnMovedChatRow(scroller, order);
  const optimisticCount = optimisticChat ? 1 : 0;

  return (
    <>
      {pinned.conversations.length > 0 && (
        <>
          <SidebarSectionToggle
            sectionId="pinned"
            label="Pinned"
            isCollapsed={isPinnedCollapsed}
            mark={
              isPinnedCollapsed &&
              isPinnedAsking && (
                <PendingQuestionDot label="A pinned chat is waiting for your answer" />
              )
            }
            onToggle={onTogglePinned}
          />
          {isPinnedShown && (
            <>
              <VirtualizedRows
                name="pinned"
                label="Pinned"
                count={pinned.conversations.length}
                scroller={scroller}
              >
                {(index, top) => {
                  // The virtualizer may ask for an index that the list doesn't have, in which case
                  // nothing is rendered.
                  const conversation = pinned.conversations[index];
                  return conversation && renderRow(conversation, top);
                }}
              </VirtualizedRows>
              {pinned.nextCursor !== null && (
                <MoreButton
                  list="pinned"
                  key={activeProjectId}
                  state={pinned}
                  isRefreshing={pinned.isLoading}
                  label="More pinned chats"
                  onClick={onLoadMorePinned}
                />
              )}
            </>
          )}
        </>
      )}
      <h2 className="sidebar__heading">Recents</h2>
      {view === 'no-project' && <p className="sidebar__empty">Select a project to see its chats</p>}
      {view === 'no-chats' && <p className="sidebar__empty">No chats</p>}
      {view === 'loading' && <ChatSkeletonList />}
      {view === 'rows' && (
        <>
          <VirtualizedRows
            name="recent"
            label="Recents"
            count={optimisticCount + recent.conversations.length}
            scroller={scroller}
          >
            {(index, top) => {
              // The chat being created takes index 0, if there is one, and is drawn by its own
              // component instead of `renderRow`.
              if (index < optimisticCount && optimisticChat) {
                const { id, title } = optimisticChat;
                // The key must not contain the chat's ID, because the ID changes when the chat has been created.
                return <OptimisticChatRow key="started" id={id} title={title} top={top} />;
              }
              // Skips the row of the chat being created: with one such row, index 1 shows
              // `conversations[0]`. Without it, index 1 shows `conversations[1]`.
              const conversation = recent.conversations[index - optimisticCount];
              return conversation && renderRow(conversation, top);
            }}
          </VirtualizedRows>
          {optimisticChat && recent.isLoading && !recent.hasLoadedConversations && (
            <ChatSkeletonList />
          )}
          {recent.isLoadingMore && <ChatSkeletonList count={2} />}
          {activeProjectId !== null && recent.nextCursor !== null && (
            <MoreButton
              list="recent"
              key={activeProjectId}
              state={recent}
              isRefreshing={pinned.isLoading}
              label="More chats"
              onClick={onLoadMore}
            />
          )}
        </>
      )}
    </>
  );
}
