import { apiFetch, jsonRequest } from '../../session/api-fetch';
import { apiPath, read, withQuery, withSentence } from '../request';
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
    /** What is said around the place. */
    snippet?: string | null;
    /** Places in the snippet, counted in whole characters. */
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
    const isUnfit = response.status === 400 || response.status === 422;
    throw new Error(
      isUnfit
        ? 'Use 2–256 characters to search.'
        : 'Conversation search is unavailable. Please try again.',
    );
  },

  /** The messages around one that was found, or that a link names. */
  getMessagesAround: (
    conversationId: string,
    messageId: string,
    before = 20,
    after = 20,
    signal?: AbortSignal,
  ) =>
    read<Answer>(
      withQuery(apiPath`/chat/conversations/${conversationId}/messages/${messageId}/around`, [
        ['before', before],
        ['after', after],
      ]),
      withSentence('This message is no longer available.'),
      { signal },
    ),
};
