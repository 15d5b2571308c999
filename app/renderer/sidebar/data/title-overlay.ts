import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useState, useSyncExternalStore } from 'react';
import {
  CONVERSATION_METADATA,
  getConversationTitleRecord,
} from '../../conversation/records/conversation-metadata';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSectionState } from '../sidebar-state';
import type { Sections } from './section-pages';

/** Returns a chat from a loaded list. If the user has renamed the chat since then, it has the new title. */
export function applyLatestTitle(
  listedChat: Conversation,
  knownChat: Conversation,
  renames: { pending: number; updatedAt: string } | undefined,
): Conversation {
  if (knownChat.title === listedChat.title) return listedChat;
  const knownAt = [knownChat.updated_at ?? '', renames?.updatedAt ?? ''].sort().at(-1) ?? '';
  const isNewer = Boolean(renames?.pending) || knownAt >= (listedChat.updated_at ?? '');
  return isNewer ? { ...listedChat, title: knownChat.title } : listedChat;
}

function applyKnownTitles(client: QueryClient, sections: Sections): Sections {
  const knownChats = new Map(
    client
      .getQueriesData<Conversation>({ queryKey: [CONVERSATION_METADATA] })
      .flatMap(([, record]) => (record ? [[record.id, record] as const] : [])),
  );
  const withTitle = (conversation: Conversation) => {
    const record = knownChats.get(conversation.id);
    return record
      ? applyLatestTitle(conversation, record, getConversationTitleRecord(client, record.id))
      : conversation;
  };
  const withTitles = (state: SidebarSectionState) => {
    const conversations = state.conversations.map(withTitle);
    const isSame = conversations.every((each, index) => each === state.conversations[index]);
    return isSame ? state : { ...state, conversations };
  };
  const states = Object.entries(sections).map(
    ([key, state]) => [key, state, withTitles(state)] as const,
  );
  const isSame = states.every(([, state, titledState]) => state === titledState);
  return isSame ? sections : Object.fromEntries(states.map(([key, , state]) => [key, state]));
}

/**
 * Adds the latest titles to the sidebar's lists. Returns the same object until a title changes, so that the sidebar
 * doesn't render unnecessarily.
 */
function createTitledSections(client: QueryClient) {
  let isOutdated = true;
  let listed: Sections | null = null;
  let titled: Sections | null = null;
  return {
    subscribe: (listener: () => void) =>
      client.getQueryCache().subscribe((event) => {
        const isWritten = event.type === 'updated' && event.action.type === 'success';
        const isRecord = event.query.queryKey[0] === CONVERSATION_METADATA;
        if (!isRecord || !(isWritten || event.type === 'removed')) return;
        isOutdated = true;
        listener();
      }),
    of(sections: Sections): Sections {
      if (isOutdated || listed !== sections || !titled) {
        titled = applyKnownTitles(client, sections);
        listed = sections;
        isOutdated = false;
      }
      return titled;
    },
  };
}

/** Returns the lists with the latest titles, so that a renamed chat has the same title everywhere in the window. */
export function useSidebarTitleOverlay(sections: Sections): Sections {
  const client = useQueryClient();
  const [titled] = useState(() => createTitledSections(client));
  return useSyncExternalStore(titled.subscribe, () => titled.of(sections));
}
