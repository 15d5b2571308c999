import type { Hono } from 'hono';
import { type CloudEnvironment, CloudError } from '../service-module';
import { requireParticipant } from '../request-checks';
import { parseStoredCommand } from './actor-store';
import { answerText } from './answer-text';
import { respondWithJsonText, readPageSizeFromQuery } from './pages';
import { TRANSCRIPT_END, serializeTurnsAroundMessage } from './projections';
import type { CommandRecord } from './records';
import type { ActorRouteServices } from './routes';

const messageGone = () =>
  new CloudError(404, 'message_not_found', 'This message is no longer available.');

/** The prompt, and the answer as far as there is one. */
function messagesOf({ command, snapshot, ...record }: CommandRecord) {
  const prompt = {
    id: record.user_message_id,
    role: 'user',
    author_id: command.author_id,
    content: command.content,
    created_at: command.created_at,
  };
  if (!snapshot) return [prompt];
  const answer = {
    id: record.assistant_message_id,
    role: 'assistant',
    author_id: null,
    content: answerText(snapshot.units),
    created_at: snapshot.updated_at,
  };
  return [prompt, answer];
}

/** What was said in a conversation, as single messages. */
export function registerMessageRoutes(
  app: Hono<CloudEnvironment>,
  { context, store, stateOf }: ActorRouteServices,
): void {
  app.get('/chat/conversations/:id/messages', (c) => {
    const { id } = requireParticipant(context, c);
    const limit = Math.max(1, readPageSizeFromQuery(c, 'limit', 50));
    const messageId = c.req.query('before_message_id');
    const from = messageId ? store.byMessage(id, messageId) : null;
    if (messageId && !from) throw messageGone();
    const turns = store.turnsBefore(id, from?.execution_sequence ?? TRANSCRIPT_END, Math.ceil(limit / 2));
    const hasMore = store.hasBefore(id, turns[0]?.execution_sequence ?? 0);
    const messages = turns.map(parseStoredCommand).flatMap(messagesOf);
    return c.json({ messages, has_more: hasMore });
  });

  app.get('/chat/conversations/:id/messages/:message/around', (c) => {
    const { id } = requireParticipant(context, c);
    const counts = {
      before: readPageSizeFromQuery(c, 'before', 20),
      after: readPageSizeFromQuery(c, 'after', 20),
    };
    const window = serializeTurnsAroundMessage(store, stateOf(id), c.req.param('message'), counts);
    if (!window) throw messageGone();
    return respondWithJsonText(c, window);
  });
}
