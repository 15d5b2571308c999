import { apiFetch, jsonRequest } from '../../session/api-fetch';
import { addQueryParameters, apiPath, errorWithFixedMessage, read } from '../request';
import type { ConversationStatus } from './conversation';

type Answer = Record<string, unknown>;

export interface ConversationSearchResult {
  conversation_id: string;
  title: string | null;
  status?: ConversationStatus;
  project_id: string | null;
  updated_at: string;
  match: {
    kind: 'title' | 'message';
    message_id?: string | null;
    /** An excerpt of the text around the match. */
    snippet?: string | null;
    /** The matching ranges in the snippet. They count code points, not UTF-16 code units. */
    highlights?: { start: number; end: number }[];
  };
}

export const searchRequests = {
  async searchConversations(
    request: { query: string },
    signal?: AbortSignal,
  ): Promise<{ results: ConversationSearchResult[] }> {
    const response = await apiFetch('/chat/search', { ...jsonRequest('POST', request), signal });
    if (response.ok) return response.json();
    const isInvalidQuery = response.status === 400 || response.status === 422;
    throw new Error(
      isInvalidQuery
        ? 'Use 2–256 characters to search.'
        : 'Conversation search is unavailable. Please try again.',
    );
  },

  /** Returns the messages around a message that was found by a search or is the target of a link. */
  getMessagesAround: (
    conversationId: string,
    messageId: string,
    before = 20,
    after = 20,
    signal?: AbortSignal,
  ) =>
    read<Answer>(
      addQueryParameters(
        apiPath`/chat/conversations/${conversationId}/messages/${messageId}/around`,
        [
          ['before', before],
          ['after', after],
        ],
      ),
      errorWithFixedMessage('This message is no longer available.'),
      { signal },
    ),
};
