/*
 * Checks that the button for more chats remembers a click made during a refresh and loads exactly
 * once afterwards.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { emptySectionState } from '../data/section-pages';
import { ChatLists } from './chat-lists';

afterEach(cleanup);

it('a click on “Show more” during a refresh of the sidebar takes effect after the refresh', () => {
  const onLoadMore = vi.fn();
  // `isRefreshing` sets the loading state of the pinned list, although the button under test
  // belongs to the recent chats. A refresh of either list must delay the loading.
  const show = (isRefreshing: boolean, isLoadingMore = false) => (
    <ChatLists
      lists={{
        activeProjectId: 'p',
        isLoadingProjects: false,
        optimisticChat: null,
        pinned: { ...emptySectionState(), isLoading: isRefreshing },
        recent: {
          ...emptySectionState(),
          conversations: [{ id: 'c' } as Conversation],
          hasLoadedConversations: true,
          nextCursor: 'next',
          isLoadingMore,
        },
      }}
      isPinnedCollapsed={false}
      scroller={null}
      renderRow={() => null}
      onTogglePinned={() => {}}
      onLoadMore={onLoadMore}
      onLoadMorePinned={() => {}}
    />
  );
  const { rerender } = render(show(true));
  fireEvent.click(screen.getByText('More chats'));
  expect(onLoadMore).not.toHaveBeenCalled();
  // The end of the refresh triggers the remembered request without another click.
  rerender(show(false));
  expect(onLoadMore).toHaveBeenCalledOnce();

  // A click while more chats are already being loaded is not remembered, so the count is still one
  // after the loading has ended.
  rerender(show(false, true));
  fireEvent.click(screen.getByText('Loading...'));
  rerender(show(false));
  expect(onLoadMore).toHaveBeenCalledOnce();
});
