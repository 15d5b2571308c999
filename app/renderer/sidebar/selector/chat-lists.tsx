import { type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useWaitingChats } from '../../conversation/permissions/use-open-questions';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { ChatSkeletonList } from '../rows/chat-skeleton-list';
import { OptimisticChatRow } from '../rows/optimistic-chat-row';
import { SidebarSectionToggle } from '../rows/sidebar-section-toggle';
import { useConversationReorderAnimation } from '../rows/use-conversation-reorder-animation';
import { useRowFocus } from '../rows/use-row-focus';
import { WindowedRows } from '../rows/windowed-rows';
import type { SidebarSectionState } from '../sidebar-state';
import { QuestionMark } from './question-mark';
import { type ChatLists as Lists, recentsView, shownOptimisticChat } from './shown-chats';

interface ChatListsProps {
  lists: Lists;
  isPinnedCollapsed: boolean;
  scroller: HTMLElement | null;
  renderRow(conversation: Conversation, top: number): ReactNode;
  onTogglePinned(): void;
  onLoadMore(): void;
  onLoadMorePinned(): void;
}

const idsOf = ({ conversations }: SidebarSectionState) => conversations.map(({ id }) => id);

function MoreButton({
  list,
  state: { isLoading, isLoadingMore },
  isRefreshing,
  label,
  onClick,
}: {
  list: string;
  state: SidebarSectionState;
  /** Any of the lists is being read from its beginning: no further page is read meanwhile. */
  isRefreshing: boolean;
  label: string;
  onClick(): void;
}) {
  const isBusy = isLoading || isLoadingMore || isRefreshing;
  /** While agents work, there are news all the time: whoever presses it then is served afterwards. */
  const [isWanted, setIsWanted] = useState(false);
  const loadMore = useEffectEvent(onClick);
  useEffect(() => {
    if (!isWanted || isBusy) return;
    setIsWanted(false);
    loadMore();
  }, [isWanted, isBusy]);
  return (
    // Disabled, it would lose the focus of whoever has pressed it.
    <button
      type="button"
      aria-disabled={isBusy}
      data-more={list}
      className="sidebar__more"
      onClick={() => isLoadingMore || setIsWanted(true)}
    >
      {isLoadingMore || isWanted ? 'Loading...' : label}
    </button>
  );
}

/** The chats of the project that the user is in: the pinned ones, and the latest. */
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
  const view = recentsView(lists);
  const optimisticChat = shownOptimisticChat(lists);
  const optimisticId = optimisticChat?.id;
  const waiting = useWaitingChats();
  const isPinnedAsking = pinned.conversations.some(({ id }) =>
    waiting.some(({ conversationId }) => conversationId === id),
  );
  const isPinnedShown = pinned.conversations.length > 0 && !isPinnedCollapsed;
  const order = useMemo(
    () => ({
      pinned: isPinnedShown ? idsOf(pinned) : [],
      recent: [...(optimisticId ? [optimisticId] : []), ...idsOf(recent)],
    }),
    [isPinnedShown, pinned, recent, optimisticId],
  );
  useConversationReorderAnimation(scroller, order);
  useRowFocus(scroller, order);
  const ahead = optimisticChat ? 1 : 0;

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
              isPinnedAsking && <QuestionMark label="A pinned chat waits for an answer" />
            }
            onToggle={onTogglePinned}
          />
          {isPinnedShown && (
            <>
              <WindowedRows
                name="pinned"
                label="Pinned"
                count={pinned.conversations.length}
                scroller={scroller}
              >
                {(index, top) => {
                  const conversation = pinned.conversations[index];
                  return conversation && renderRow(conversation, top);
                }}
              </WindowedRows>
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
          <WindowedRows
            name="recent"
            label="Recents"
            count={ahead + recent.conversations.length}
            scroller={scroller}
          >
            {(index, top) => {
              if (index < ahead && optimisticChat) {
                const { id, title } = optimisticChat;
                // It gets another id on the way, and stays the same row.
                return <OptimisticChatRow key="started" id={id} title={title} top={top} />;
              }
              const conversation = recent.conversations[index - ahead];
              return conversation && renderRow(conversation, top);
            }}
          </WindowedRows>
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
