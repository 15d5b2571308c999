import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { normalizeUnicodeForSearch } from '../../../base/common/search-pattern';
import { cloudApi } from '../services/cloud/cloud-api';
import { isSubagentConversation } from '../services/cloud/conversations/conversation';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import { userRealtimeChannel } from '../services/realtime/user-realtime-channel';
import { SHORTEST_QUERY } from './search-results';

const TYPING_MS = 120;
const MOST_RECENT = 20;
/**
 * Query options that load fresh results whenever the search opens or its text changes. Results aren't refreshed in
 * between.
 */
const FRESH = { retry: false, gcTime: 0, staleTime: 0, refetchInterval: false } as const;

/** Returns the query, but only updates it after a pause in typing. */
function useDebouncedQuery(query: string): string {
  const [settled, setSettled] = useState(query);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(query), TYPING_MS);
    return () => clearTimeout(timer);
  }, [query]);
  return settled;
}

/**
 * Returns the ids of the chats and projects that the user has deleted or lost access to since the search was opened.
 */
export function useRemovedChatAndProjectIds(): ReadonlySet<string | null> {
  const [removedIds, setRemovedIds] = useState<ReadonlySet<string | null>>(new Set());
  useEffect(() => {
    const updateIds = (id: string, action: string) =>
      setRemovedIds((currentIds) => {
        const newIds = new Set(currentIds);
        if (action === 'revoked') newIds.add(id);
        else newIds.delete(id);
        return newIds;
      });
    const onChatAccessChanged = (change: { conversationId: string; action: string }) =>
      updateIds(change.conversationId, change.action);
    const onProjectAccessChanged = (change: { projectId: string; action: string }) =>
      updateIds(change.projectId, change.action);
    userRealtimeChannel.on('conversationAccessChanged', onChatAccessChanged);
    userRealtimeChannel.on('projectAccessChanged', onProjectAccessChanged);
    return () => {
      userRealtimeChannel.off('conversationAccessChanged', onChatAccessChanged);
      userRealtimeChannel.off('projectAccessChanged', onProjectAccessChanged);
    };
  }, []);
  return removedIds;
}

/** Finds the chats that contain the typed text. Without any text, returns the most recent ones. */
export function useChatSearch(typed: string) {
  const query = normalizeUnicodeForSearch(typed).trim();
  const debouncedQuery = useDebouncedQuery(query);
  const isTyping = debouncedQuery !== query;
  const isLongEnough = query.length >= SHORTEST_QUERY;
  const hits = useQuery({
    ...FRESH,
    queryKey: ['chat-search', debouncedQuery],
    queryFn: ({ signal }) => cloudApi.searchConversations({ query: debouncedQuery }, signal),
    enabled: isLongEnough && !isTyping,
  });
  const recents = useQuery({
    ...FRESH,
    queryKey: ['recent-chats'],
    queryFn: () => cloudApi.listConversations({ limit: MOST_RECENT }),
    enabled: query === '',
  });

  const activeQuery = query ? hits : recents;
  const areHitsCurrent = isLongEnough && !isTyping;
  const { error } = activeQuery;
  return {
    hits: (areHitsCurrent && hits.data?.results) || [],
    recents: recents.data?.conversations.filter((chat) => !isSubagentConversation(chat)) ?? [],
    isLoading: activeQuery.isFetching || (isLongEnough && isTyping),
    error: error && getFailureMessage(error, 'Conversation search is unavailable.'),
  };
}
