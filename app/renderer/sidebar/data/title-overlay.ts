import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useState, useSyncExternalStore } from 'react';
import {
  CONVERSATION_METADATA,
  getConversationTitleRecord,
} from '../../conversation/records/conversation-metadata';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSectionState } from '../sidebar-state';
import type { Sections } from './section-pages';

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
  const states = Object.entries(sections).map(
    ([key, state]) => [key, state, shown(state)] as const,
  );
  const isSame = states.every(([, state, titledState]) => state === titledState);
  return isSame ? sections : Object.fromEntries(states.map(([key, , state]) => [key, state]));
}

/** The same sections for as long as all titles are the same: any other ones have the sidebar drawn anew. */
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
        titled = overlay(client, sections);
        listed = sections;
        isOutdated = false;
      }
      return titled;
    },
  };
}

/** Titles change at once on the whole page, whoever changes them. */
export function useSidebarTitleOverlay(sections: Sections): Sections {
  const client = useQueryClient();
  const [titled] = useState(() => createTitledSections(client));
  return useSyncExternalStore(titled.subscribe, () => titled.of(sections));
}
