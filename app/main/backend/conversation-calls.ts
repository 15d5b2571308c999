/*
 * Reads a conversation and patches its metadata over HTTP, asking for the access token again on
 * each request. The two calls treat a refusal differently: reading logs a warning and returns
 * null, while writing throws an error with the most specific message the response offers. Network
 * errors and timeouts reject in both.
 */
import { nonEmptyText } from '../../../base/common/non-empty-text';

export interface ConversationCallOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  fetchImpl?: typeof fetch;
}

export type ConversationRecord = Record<string, unknown>;

export interface ConversationCalls {
  buildDraftRequestHeaders(): Record<string, string>;
  /** Null when the service has no answer for this user. */
  fetchConversationForPromptContext(
    conversationId: string,
    signal?: AbortSignal,
  ): Promise<ConversationRecord | null>;
  updateConversationGitMetadata(
    conversationId: string,
    update: ConversationRecord,
  ): Promise<ConversationRecord>;
}

/**
 * These limits also cover reading the response body, since the signal stays in force after the
 * headers arrive.
 */
const READ_TIMEOUT_MS = 15_000;
const WRITE_TIMEOUT_MS = 30_000;

async function readRefusal(response: Response): Promise<string> {
  // A body that isn't JSON counts as null, so the message falls back to the status text and then
  // to the fixed sentence.
  const body = (await response.json().catch(() => null)) as {
    detail?: unknown;
    error?: { message?: unknown };
  } | null;
  return (
    nonEmptyText(body?.detail) ??
    nonEmptyText(body?.error?.message) ??
    nonEmptyText(response.statusText) ??
    'Failed to persist conversation git metadata'
  );
}

/** Reads and writes conversations for the services of the main process. */
export function createConversationCalls({
  apiBaseUrl,
  getAccessToken,
  fetchImpl = fetch,
}: ConversationCallOptions): ConversationCalls {
  // Drops trailing slashes, so a base ending in '/api//' ends in '/api' and the joined path has no
  // doubled slash.
  const apiBase = apiBaseUrl.replace(/\/+$/, '');
  // Encoding keeps an id within one path segment: 'a/b' becomes 'a%2Fb'.
  const addressOf = (conversationId: string) =>
    `${apiBase}/chat/conversations/${encodeURIComponent(conversationId)}`;

  const buildDraftRequestHeaders = (): Record<string, string> => {
    const token = getAccessToken();
    // Without a token the header is left out, rather than sent as 'Bearer null'.
    return token ? { Authorization: `Bearer ${token}` } : {};
  };

  return {
    buildDraftRequestHeaders,
    async fetchConversationForPromptContext(conversationId, signal) {
      const deadline = AbortSignal.timeout(READ_TIMEOUT_MS);
      const response = await fetchImpl(addressOf(conversationId), {
        headers: buildDraftRequestHeaders(),
        signal: signal ? AbortSignal.any([deadline, signal]) : deadline,
      });
      if (response.ok) return (await response.json()) as ConversationRecord;
      console.warn('[prompt-context] Could not fetch conversation for submit-time context.', {
        conversationId,
        status: response.status,
        statusText: response.statusText,
      });
      return null;
    },
    async updateConversationGitMetadata(conversationId, update) {
      const response = await fetchImpl(`${addressOf(conversationId)}/metadata`, {
        method: 'PATCH',
        headers: { 'Content-Type': 'application/json', ...buildDraftRequestHeaders() },
        body: JSON.stringify(update),
        signal: AbortSignal.timeout(WRITE_TIMEOUT_MS),
      });
      if (!response.ok) throw new Error(await readRefusal(response));
      return (await response.json()) as ConversationRecord;
    },
  };
}
