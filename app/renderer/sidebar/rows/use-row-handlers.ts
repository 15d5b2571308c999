/*
 * Builds the one `handlers` object that the chat rows share, and holds the ID of the chat being
 * renamed. Starting a rename sets the ID and ending it clears it, so at most one chat is renamed
 * at a time. Selecting, prefetching and opening changes go to the callbacks of the sidebar, while
 * renaming and the menu are connected here.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import { useLatestCallback } from '../../kit/use-latest-callback';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { renameChat } from '../actions/rename-chat';
import type { AppSidebarProps } from '../app-sidebar-props';
import type { SidebarMenus } from '../open-menu';
import type { ConversationRowHandlers } from './sidebar-conversation-row';

type ChatRowCallbacks = Pick<
  AppSidebarProps,
  'onSelectConversation' | 'onPrefetchConversation' | 'onOpenConversationChanges'
>;

/** Returns the functions that all rows share, and the ID of the chat that is being renamed. */
export function useChatRowHandlers(
  callbacks: ChatRowCallbacks,
  { toggleMenu }: Pick<SidebarMenus, 'toggleMenu'>,
) {
  const client = useQueryClient();
  const [renamedId, setRenamedId] = useState<string | null>(null);
  // `useLatestCallback` returns the same function for each render, so that the rows don't render again.
  const startRename = useLatestCallback(({ id }: Conversation) => setRenamedId(id));
  const onSelect = useLatestCallback(callbacks.onSelectConversation);
  const onPrefetch = useLatestCallback(callbacks.onPrefetchConversation);
  const onOpenChanges = useLatestCallback(callbacks.onOpenConversationChanges);
  // `void` drops the promise, so the row doesn't wait for the rename.
  const onRename = useLatestCallback(
    (conversation: Conversation, title: string) => void renameChat(client, conversation, title),
  );
  const onToggleMenu = useLatestCallback(({ id }: Conversation, anchor: HTMLElement) =>
    toggleMenu('chat', id, anchor),
  );
  // The dependencies are stable functions, so this object keeps its identity too, which `memo` on
  // the rows relies on.
  const handlers: ConversationRowHandlers = useMemo(
    () => ({
      onSelect,
      onPrefetch,
      onOpenChanges,
      onRename,
      onToggleMenu,
      onStartRename: startRename,
      // `setRenamedId` is missing from the dependencies because React never changes a state
      // setter.
      onEndRename: () => setRenamedId(null),
    }),
    [onSelect, onPrefetch, onOpenChanges, onRename, onToggleMenu, startRename],
  );
  return { handlers, renamedId, startRename };
}
