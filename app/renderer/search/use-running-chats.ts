/*
 * Combines one request for the running state of a list of chats with live updates, both kept in
 * the query cache. The request fills the entry for its exact list of ids, and realtime events then
 * overwrite single ids in it.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { cloudApi } from '../services/cloud/cloud-api';
import { userRealtimeChannel } from '../services/realtime/user-realtime-channel';

type IsRunningByChatId = Readonly<Record<string, boolean>>;

const KEY = 'running-chats';

/**
 * Returns which of these chats have a running agent. Requests this once, and then follows the changes that the service
 * sends.
 */
export function useRunningChats(chatIds: readonly string[]): IsRunningByChatId {
  const client = useQueryClient();
  useEffect(() => {
    // The key prefix matches the cached entries of every id list, so one event updates them all.
    // It may add a chat outside the list, and the spread also works while `known` is undefined.
    const updateChat = (change: { conversationId: string; running: boolean }) =>
      client.setQueriesData<IsRunningByChatId>({ queryKey: [KEY] }, (known) => ({
        ...known,
        [change.conversationId]: change.running,
      }));
    userRealtimeChannel.on('conversationActivityChanged', updateChat);
    return () => void userRealtimeChannel.off('conversationActivityChanged', updateChat);
  }, [client]);
  const { data } = useQuery({
    queryKey: [KEY, ...chatIds],
    queryFn: async (): Promise<IsRunningByChatId> => {
      const statuses = await cloudApi.getActorStatuses([...chatIds]);
      const entries = Object.entries(statuses).map(([id, { running }]) => [id, running]);
      return Object.fromEntries(entries);
    },
    enabled: chatIds.length > 0,
    retry: false,
    gcTime: 0,
  });
  return data ?? {};
}
