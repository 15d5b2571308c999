/*
 * Holds the requests for chats: creating, listing, reading, changing, pinning and deleting them.
 * Most are single calls through `read`, which takes the error to raise for a refused response.
 * Access checks and deletion use `apiFetch` directly, because there certain error statuses carry
 * meaning. Loading the archived chats builds on `listConversations` and collects page after page.
 */
import { getUnsentTexts } from '../../kept-texts/texts-of-account';
import { apiFetch, jsonRequest } from '../../session/api-fetch';
import { deleteChatOrProject } from '../deletions-in-this-window';
import { createIdempotencyHeader } from '../idempotency-key';
import {
  addQueryParameters,
  apiPath,
  errorWithCode,
  errorWithDetails,
  errorWithMessage,
  errorWithStatus,
  read,
} from '../request';
import type { Conversation, ConversationStatus } from './conversation';

export interface ConversationPage {
  conversations: Conversation[];
  /** The number of all matching chats, not only of those on this page. */
  total: number;
}

export interface SidebarSection {
  kind: string;
  /** Null for chats that don't belong to a project. */
  project_id: string | null;
  items: Conversation[];
  total: number;
  next_cursor: string | null;
}

export interface SidebarResponse {
  sections: SidebarSection[];
  visible_conversation_counts: Record<string, number>;
}

export interface ArchivedProgress {
  conversations: Conversation[];
  /**
   * Counts the entries received, including repeated ones, so it can exceed the length of
   * `conversations`.
   */
  loaded: number;
  total: number;
}

const GET_TIMEOUT_MS = 15_000;
const ARCHIVED_PAGE_SIZE = 100;
const ARCHIVED_CHANGED = 'Archived chats changed while loading. Please try again.';

const getPath = (id: string) => apiPath`/chat/conversations/${id}`;

/** Returns a chat's status, or null if it doesn't exist or the user has no access to it. */
async function findStatus(id: string): Promise<ConversationStatus | null> {
  const response = await apiFetch(getPath(id));
  if (response.ok) {
    const conversation: Conversation = await response.json();
    return conversation.status;
  }
  // Only these two statuses mean that the chat is out of reach. Other failures are raised as
  // errors, so that an outage isn't mistaken for lost access.
  if (response.status === 403 || response.status === 404) return null;
  return errorWithStatus('Failed to reconcile conversation access')(response);
}

const listConversations = ({
  limit = 20,
  offset = 0,
  status,
  projectId,
  requireFresh,
}: {
  limit?: number;
  offset?: number;
  /**
   * An empty string is passed on as null, just like a missing status.
   */
  status?: ConversationStatus | '';
  projectId?: string | null;
  requireFresh?: boolean;
} = {}): Promise<ConversationPage> =>
  read(
    addQueryParameters('/chat/conversations', [
      ['limit', limit],
      ['offset', offset],
      ['status', status || null],
      ['project_id', projectId],
    ]),
    errorWithStatus('Failed to list conversations'),
    { requireFresh },
  );

export const conversationRequests = {
  createConversation(request: object) {
    // The headers are taken out and merged with the idempotency header below. Spreading the
    // request and then setting `headers` alone would drop those of `jsonRequest`.
    const { headers, ...post } = jsonRequest('POST', request);
    return read<Conversation>(
      '/chat/conversations',
      errorWithDetails('Failed to create conversation'),
      {
        ...post,
        headers: { ...headers, ...createIdempotencyHeader('conversation') },
      },
    );
  },

  listConversations,

  // The parameter `expanded_project_id` is repeated once for each expanded project. An empty
  // project ID or cursor is passed on as null.
  getSidebar: ({
    expandedProjectIds = [],
    pinnedProjectId,
    cursor,
    limit = 20,
  }: {
    expandedProjectIds?: readonly string[];
    pinnedProjectId?: string | null;
    cursor?: string | null;
    limit?: number;
  } = {}) =>
    read<SidebarResponse>(
      addQueryParameters('/chat/sidebar', [
        ['limit', limit],
        ...expandedProjectIds.map((id): [string, string] => ['expanded_project_id', id]),
        ['pinned_project_id', pinnedProjectId || null],
        ['cursor', cursor || null],
      ]),
      errorWithDetails('Failed to load sidebar chats'),
    ),

  // The response is a whole sidebar, as from `getSidebar`, so the expanded and pinned projects are
  // sent along with the change.
  setConversationPinned: (
    id: string,
    pinned: boolean,
    expandedProjectIds: readonly string[],
    pinnedProjectId?: string | null,
  ) =>
    read<SidebarResponse>(
      `${getPath(id)}/pin`,
      errorWithDetails(`Failed to ${pinned ? 'pin' : 'unpin'} conversation`),
      jsonRequest('PUT', {
        pinned,
        expanded_project_ids: expandedProjectIds,
        ...(pinnedProjectId && { pinned_project_id: pinnedProjectId }),
      }),
    ),

  getConversation: (id: string, options: Pick<RequestInit, 'signal' | 'priority'> = {}) =>
    read<Conversation>(getPath(id), errorWithCode('Failed to get conversation'), {
      ...options,
      timeoutMs: GET_TIMEOUT_MS,
    }),

  // Loads the archived chats one page at a time. With 250 chats, the offsets are 0, 100 and 200,
  // and `loaded` grows to 100, 200 and 250, which ends the loop. If a page fails, the whole call
  // rejects and the chats loaded so far reach the caller only through `onProgress`.
  async listArchivedConversations(
    onProgress?: (progress: ArchivedProgress) => void,
  ): Promise<Conversation[]> {
    // If the list shifts between two requests, a chat can appear on two pages. Keyed by ID, it is
    // kept once, with its latest data.
    const conversationsById = new Map<string, Conversation>();
    for (let loaded = 0; ; ) {
      const page = await listConversations({
        status: 'archived',
        limit: ARCHIVED_PAGE_SIZE,
        offset: loaded,
        // Doesn't accept a saved copy of the list, because it may lack chats that were archived recently.
        requireFresh: true,
      });
      for (const conversation of page.conversations)
        conversationsById.set(conversation.id, conversation);
      // Adds the page's length rather than using the map's size, because this is also the next
      // offset and must count repeated entries.
      loaded += page.conversations.length;
      const conversations = [...conversationsById.values()];
      // Reports before the checks below, so the last page is included, and an empty archive is
      // reported once as 0 of 0.
      onProgress?.({ conversations, loaded, total: page.total });
      if (loaded >= page.total) return conversations;
      // An empty page leaves the offset unchanged, so without this check the loop would request
      // the same page again and again.
      if (page.conversations.length === 0) throw new Error(ARCHIVED_CHANGED);
    }
  },

  // Rejects if the status can't be determined, so false always means that the service answered
  // with 403 or 404.
  hasConversationAccess: async (id: string): Promise<boolean> => (await findStatus(id)) !== null,

  /** Returns false if the chat is archived, deleted or not accessible. */
  isConversationActive: async (id: string): Promise<boolean> => (await findStatus(id)) === 'active',

  // The request is passed as a function to `deleteChatOrProject`, which is given the chat's ID
  // along with it.
  deleteConversation: (id: string): Promise<void> =>
    deleteChatOrProject(id, async () => {
      const refusal = errorWithDetails('Failed to remove this chat. Please try again.');
      const response = await apiFetch(getPath(id), { method: 'DELETE' });
      // Removes the drafts of the deleted chat from this computer. Status 404 means that someone else has already
      // deleted the chat.
      if (response.ok || response.status === 404) getUnsentTexts().deleteTextsOfChat(id);
      // Comes after the drafts are removed. Status 404 takes both paths: the drafts go, and the
      // response is still handled as a refusal.
      if (!response.ok) await refusal(response);
    }),

  updateConversation: (id: string, patch: object) =>
    read<Conversation>(
      getPath(id),
      errorWithMessage('Failed to update conversation'),
      jsonRequest('PATCH', patch),
    ),
};
