import { setImmediate as nextTurn } from 'node:timers/promises';
import { z } from 'zod';
import { containsMatch, normalizeUnicodeForSearch } from '../../../base/common/search-pattern';
import type { ConversationRecordBuilder } from '../conversations/conversation-records';
import type { ConversationStore } from '../conversations/conversation-store';
import { readBody } from '../request-body';
import { type CloudContext, CloudError, type CloudServiceModule } from '../service-module';
import { createMessageIndexSearch, type Message } from './candidate-messages';
import { createMessageSearchPattern, createSnippet } from './text-match';

const MOST_HITS = 50;
/** The maximum number of messages that are found in each chat, so that a long chat doesn't hide all others. */
const MOST_HITS_PER_CHAT = 2;

const searchBody = z.object({ query: z.string() });

interface Found {
  conversationId: string;
  messageId: string;
  text: string;
}

function findIn(message: Message, pattern: RegExp): Found | null {
  const { conversation_id: conversationId, prompt, answer } = message;
  // Skips the results of subagents. They are stored as prompts, but the chat doesn't show them.
  if (message.actor_origin === null && containsMatch(prompt, pattern)) {
    return { conversationId, messageId: message.user_message_id, text: prompt };
  }
  return answer !== null && containsMatch(answer, pattern)
    ? { conversationId, messageId: message.assistant_message_id, text: answer }
    : null;
}

/** Finds chats by their titles and messages. */
export function createSearchModule(
  context: CloudContext,
  conversations: ConversationStore,
  records: ConversationRecordBuilder,
): CloudServiceModule {
  const messages = createMessageIndexSearch(context.database);

  async function findMessages(readerId: string, words: string, pattern: RegExp): Promise<Found[]> {
    const canSee = ({ conversationId }: Found) =>
      context.conversationRole(readerId, conversationId) !== null &&
      conversations.conversation(conversationId)?.parent_id === null;
    const matches = new Map<number, Found>();
    const hitCounts = new Map<string, number>();
    /** The chats that need no further search, because they have enough hits or the user can't see them. */
    const skippedChats = new Set<string>();
    for (const page of messages.pages(words, skippedChats)) {
      for (const message of page) {
        const { conversation_id: id, place } = message;
        if (skippedChats.has(id) || matches.has(place)) continue;
        const hit = findIn(message, pattern);
        if (!hit) continue;
        const isVisible = canSee(hit);
        const count = (hitCounts.get(id) ?? 0) + 1;
        hitCounts.set(id, count);
        if (isVisible) matches.set(place, hit);
        if (!isVisible || count === MOST_HITS_PER_CHAT) skippedChats.add(id);
      }
      if (matches.size >= MOST_HITS) break;
      // Pauses briefly, so that the service can process other requests during a long search.
      await nextTurn();
    }
    // Checks the access again, because the user may have lost it during the search.
    return [...matches.values()].slice(0, MOST_HITS).filter(canSee);
  }

  async function search(readerId: string, words: string) {
    const pattern = createMessageSearchPattern(words);
    const said = await findMessages(readerId, words, pattern);
    const titled = conversations
      .titles(readerId)
      .filter(({ title }) => containsMatch(title, pattern))
      .slice(0, MOST_HITS);
    const hit = (id: string, match: Record<string, unknown>) => {
      const row = conversations.conversation(id);
      if (!row) return [];
      const { title, status, project_id, updated_at } = records.record(row, readerId);
      return [{ conversation_id: id, title, status, project_id, updated_at, match }];
    };
    return [
      ...titled.flatMap(({ id }) =>
        hit(id, { kind: 'title', message_id: null, snippet: null, highlights: [] }),
      ),
      ...said.flatMap(({ conversationId, messageId, text }) =>
        hit(conversationId, {
          kind: 'message',
          message_id: messageId,
          ...createSnippet(text, pattern),
        }),
      ),
    ];
  }

  return {
    name: 'search',
    routes(app) {
      app.post('/chat/search', async (c) => {
        const { query } = readBody(c, searchBody);
        const words = normalizeUnicodeForSearch(query)
          .replace(/[\s\0]+/g, ' ')
          .trim();
        if (words.length < 2 || words.length > 256) {
          throw new CloudError(422, 'invalid_query', 'Use 2–256 characters to search.');
        }
        return c.json({ results: await search(c.get('caller').userId, words) });
      });
    },
  };
}
