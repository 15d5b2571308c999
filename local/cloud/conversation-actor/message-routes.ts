/*
 * Serves a conversation's transcript as single messages, although the store keeps whole turns.
 * Both routes first require a participant, then find turns through the store and answer 404 if the
 * given message is unknown. The first route pages backwards and splits turns into messages itself,
 * while the second leaves the selection and the JSON to `serializeTurnsAroundMessage`.
 */
import type { Hono } from 'hono';
import { requireParticipant } from '../request-checks';
import { type CloudEnvironment, CloudError } from '../service-module';
import { parseStoredCommand } from './actor-store';
import { answerText } from './answer-text';
import { readPageSizeFromQuery, respondWithJsonText } from './pages';
import { serializeTurnsAroundMessage, TRANSCRIPT_END } from './projections';
import type { CommandRecord } from './records';
import type { ActorRouteServices } from './routes';

const messageNotFound = () =>
  new CloudError(404, 'message_not_found', 'This message is no longer available.');

/** Returns a turn's messages: the prompt and, if there is one, the answer so far. */
function messagesOf({ command, snapshot, ...record }: CommandRecord) {
  const prompt = {
    id: record.user_message_id,
    role: 'user',
    author_id: command.author_id,
    content: command.content,
    created_at: command.created_at,
  };
  // A turn without a snapshot yields one message, so a page can hold fewer messages than
  // requested.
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

/** Registers the endpoints that return a conversation's prompts and answers as single messages. */
export function registerMessageRoutes(
  app: Hono<CloudEnvironment>,
  { context, store, getActorState }: ActorRouteServices,
): void {
  app.get('/chat/conversations/:id/messages', (c) => {
    const { id } = requireParticipant(context, c);
    // A limit of 0 becomes 1 and a limit of 500 becomes 200. Whole turns are read, so a limit of 1
    // can still return two messages.
    const limit = Math.max(1, readPageSizeFromQuery(c, 'limit', 50));
    const messageId = c.req.query('before_message_id');
    const turnOfMessage = messageId ? store.byMessage(id, messageId) : null;
    if (messageId && !turnOfMessage) throw messageNotFound();
    // Paging goes by the position of the message's turn. Without a message, or if its turn has no
    // position yet, the page ends at the end of the transcript.
    const endPosition = turnOfMessage?.execution_sequence ?? TRANSCRIPT_END;
    // Each turn has two messages: the prompt and the answer.
    const turns = store.turnsBefore(id, endPosition, Math.ceil(limit / 2));
    // The turns are ordered oldest first, so `turns[0]` marks where the next older page would end.
    const hasMore = store.hasBefore(id, turns[0]?.execution_sequence ?? 0);
    const messages = turns.map(parseStoredCommand).flatMap(messagesOf);
    return c.json({ messages, has_more: hasMore });
  });

  app.get('/chat/conversations/:id/messages/:message/around', (c) => {
    const { id } = requireParticipant(context, c);
    // These count messages, and 0 is allowed here: the turn that contains the message is returned
    // in any case. For example, `before=5` gives up to three older turns.
    const counts = {
      before: readPageSizeFromQuery(c, 'before', 20),
      after: readPageSizeFromQuery(c, 'after', 20),
    };
    const window = serializeTurnsAroundMessage(
      store,
      getActorState(id),
      c.req.param('message'),
      counts,
    );
    if (!window) throw messageNotFound();
    // `window` is already JSON text, so `c.json` would encode it a second time as a string.
    return respondWithJsonText(c, window);
  });
}
