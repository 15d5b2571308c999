import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useState, useSyncExternalStore } from 'react';
import {
  CONVERSATION_METADATA,
  getConversationTitleRecord,
} from '../../conversation/records/conversation-metadata';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSectionState } from '../sidebar-state';
import type { Sections } from './section-pages';

/**
 * Returns a chat from a loaded list. If the user has renamed the chat since the list was loaded, the returned chat has
 * the new title.
 */
export function applyNewerTitle(
  loadedChat: Conversation,
  localChat: Conversation,
  renames: { pending: number; updatedAt: string } | undefined,
): Conversation {
  if (localChat.title === loadedChat.title) return loadedChat;
  const knownAt = [localChat.updated_at ?? '', renames?.updatedAt ?? ''].sort().at(-1) ?? '';
  const isNewer = Boolean(renames?.pending) || knownAt >= (loadedChat.updated_at ?? '');
  return isNewer ? { ...loadedChat, title: localChat.title } : loadedChat;
}

/** Replaces outdated titles in the lists with those that other parts of the window have loaded. */
function applyKnownTitles(client: QueryClient, sections: Sections): Sections {
  const knownChats = new Map<string, Conversation>();
  const queries = client.getQueriesData<Conversation>({ queryKey: [CONVERSATION_METADATA] });
  for (const [_queryKey, chat] of queries) {
    if (chat) knownChats.set(chat.id, chat);
  }

  const withTitle = (conversation: Conversation) => {
    const knownChat = knownChats.get(conversation.id);
    if (!knownChat) return conversation;
    const titleRecord = getConversationTitleRecord(client, knownChat.id);
    return applyNewerTitle(conversation, knownChat, titleRecord);
  };
  let hasChanged = false;
  const titledSections: Record<string, SidebarSectionState> = {};
  for (const [key, state] of Object.entries(sections)) {
    const conversations = state.conversations.map(withTitle);
    const isSame = conversations.every((chat, index) => chat === state.conversations[index]);
    titledSections[key] = isSame ? state : { ...state, conversations };
    if (!isSame) hasChanged = true;
  }
  return hasChanged ? titledSections : sections;
}

/**
 * Replaces the titles in the sidebar's lists with the latest ones. As long as no title changes, returns the same
 * object, so that the sidebar doesn't render unnecessarily.
 */
function createTitledSections(client: QueryClient) {
  let isOutdated = true;
  let lastSections: Sections | null = null;
  let titledSections: Sections | null = null;
  return {
    subscribe: (listener: () => void) =>
      client.getQueryCache().subscribe((event) => {
        if (event.query.queryKey[0] !== CONVERSATION_METADATA) return;
        const isUpdated = event.type === 'updated' && event.action.type === 'success';
        if (!isUpdated && event.type !== 'removed') return;
        isOutdated = true;
        listener();
      }),
    addTitles(sections: Sections): Sections {
      if (isOutdated || lastSections !== sections || !titledSections) {
        titledSections = applyKnownTitles(client, sections);
        lastSections = sections;
        isOutdated = false;
      }
      return titledSections;
    },
  };
}

/** Returns the lists with the latest titles, so that a renamed chat has the same title everywhere in the window. */
export function useSidebarTitleOverlay(sections: Sections): Sections {
  const client = useQueryClient();
  const [titled] = useState(() => createTitledSections(client));
  return useSyncExternalStore(titled.subscribe, () => titled.addTitles(sections));
}
