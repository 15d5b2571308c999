import { getTextOrNull } from '../../../base/common/non-empty-text';
import { sendToCloud } from '../../../base/node/cloud-request';
import type {
  ConversationMetadataPatch,
  ConversationRecord,
} from '../../features/project-source/contract/conversation-record';

export interface ConversationClientOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  /** Called before and after each change to a conversation's git metadata, such as its branch. */
  onGitMetadataChange?: (conversationId: string) => void;
  fetchImpl?: typeof fetch;
}

export interface ConversationClient {
  /**
   * Loads a conversation for the context of a prompt. Returns null if the cloud service rejects the request, for
   * example because the conversation doesn't exist.
   */
  fetchConversationForPromptContext(
    conversationId: string,
    signal?: AbortSignal,
  ): Promise<ConversationRecord | null>;
  fetchConversationsOfProject(projectId: string): Promise<ConversationRecord[]>;
  updateConversationGitMetadata(
    conversationId: string,
    update: ConversationMetadataPatch,
  ): Promise<ConversationRecord>;
}

const READ_TIMEOUT_MS = 15_000;
const WRITE_TIMEOUT_MS = 30_000;
const PAGE_SIZE = 100;

async function readErrorMessage(response: Response): Promise<string> {
  const body = (await response.json().catch(() => null)) as {
    detail?: unknown;
    error?: { message?: unknown };
  } | null;
  return (
    getTextOrNull(body?.detail) ??
    getTextOrNull(body?.error?.message) ??
    getTextOrNull(response.statusText) ??
    'Failed to persist conversation git metadata'
  );
}

/** Creates functions that read and update conversations in the cloud service. */
export function createConversationClient({
  apiBaseUrl,
  getAccessToken,
  onGitMetadataChange,
  fetchImpl = fetch,
}: ConversationClientOptions): ConversationClient {
  const pathOf = (conversationId: string) =>
    `/chat/conversations/${encodeURIComponent(conversationId)}`;

  return {
    async fetchConversationForPromptContext(conversationId, signal) {
      const response = await sendToCloud(
        apiBaseUrl,
        pathOf(conversationId),
        { accessToken: getAccessToken(), timeoutMs: READ_TIMEOUT_MS, signal },
        fetchImpl,
      );
      if (response.ok) return (await response.json()) as ConversationRecord;
      console.warn('[prompt-context] Could not fetch conversation for submit-time context.', {
        conversationId,
        status: response.status,
        statusText: response.statusText,
      });
      return null;
    },
    async fetchConversationsOfProject(projectId) {
      const conversations: ConversationRecord[] = [];
      for (;;) {
        const query = new URLSearchParams({
          project_id: projectId,
          status: '',
          limit: String(PAGE_SIZE),
          offset: String(conversations.length),
        });
        const response = await sendToCloud(
          apiBaseUrl,
          `/chat/conversations?${query}`,
          { accessToken: getAccessToken(), timeoutMs: READ_TIMEOUT_MS },
          fetchImpl,
        );
        if (!response.ok)
          throw new Error('Vostrel could not load the list of this project’s chats. Try again.');
        const page = (await response.json()) as { conversations: ConversationRecord[] };
        conversations.push(...page.conversations);
        if (page.conversations.length < PAGE_SIZE) return conversations;
      }
    },
    async updateConversationGitMetadata(conversationId, update) {
      onGitMetadataChange?.(conversationId);
      const response = await sendToCloud(
        apiBaseUrl,
        `${pathOf(conversationId)}/metadata`,
        {
          method: 'PATCH',
          body: update,
          accessToken: getAccessToken(),
          timeoutMs: WRITE_TIMEOUT_MS,
        },
        fetchImpl,
      );
      if (!response.ok) throw new Error(await readErrorMessage(response));
      onGitMetadataChange?.(conversationId);
      return (await response.json()) as ConversationRecord;
    },
  };
}
