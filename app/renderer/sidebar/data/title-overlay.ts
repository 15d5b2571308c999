import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useMemo, useState, useSyncExternalStore } from 'react';
import {
  CONVERSATION_METADATA,
  getConversationTitleRecord,
} from '../../conversation/records/conversation-metadata';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSectionState } from '../sidebar-state';
import type { Sections } from './section-pages';

/** Counts the changes of the records that other screens have of chats. */
function createRecordsClock(client: QueryClient) {
  let changes = 0;
  return {
    now: () => changes,
    subscribe: (listener: () => void) =>
      client.getQueryCache().subscribe((event) => {
        const isWritten = event.type === 'updated' && event.action.type === 'success';
        const isRecord = event.query.queryKey[0] === CONVERSATION_METADATA;
        if (!isRecord || !(isWritten || event.type === 'removed')) return;
        changes++;
        listener();
      }),
  };
}

/** The chat with the title that the user has given it, where the list was read before. */
export function withNewestTitle(
  listed: Conversation,
  known: Conversation,
  renames: { pending: number; updatedAt: string } | undefined,
): Conversation {
  if (known.title === listed.title) return listed;
  const knownAt = [known.updated_at ?? '', renames?.updatedAt ?? ''].sort().at(-1) ?? '';
  const isNewer = Boolean(renames?.pending) || knownAt >= (listed.updated_at ?? '');
  return isNewer ? { ...listed, title: known.title } : listed;
}

function overlay(client: QueryClient, sections: Sections): Sections {
  const known = new Map(
    client
      .getQueriesData<Conversation>({ queryKey: [CONVERSATION_METADATA] })
      .flatMap(([, record]) => (record ? [[record.id, record] as const] : [])),
  );
  const titled = (conversation: Conversation) => {
    const record = known.get(conversation.id);
    return record
      ? withNewestTitle(conversation, record, getConversationTitleRecord(client, record.id))
      : conversation;
  };
  const shown = (state: SidebarSectionState) => {
    const conversations = state.conversations.map(titled);
    const isSame = conversations.every((each, place) => each === state.conversations[place]);
    return isSame ? state : { ...state, conversations };
  };
  return Object.fromEntries(Object.entries(sections).map(([key, state]) => [key, shown(state)]));
}

/** Titles change at once on the whole page, whoever changes them. */
export function useSidebarTitleOverlay(sections: Sections): Sections {
  const client = useQueryClient();
  const [clock] = useState(() => createRecordsClock(client));
  const changes = useSyncExternalStore(clock.subscribe, clock.now);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the records are read from the cache
  return useMemo(() => overlay(client, sections), [client, sections, changes]);
}
